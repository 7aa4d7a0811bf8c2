/*
 * Holds the tables and indexes of the history database and brings an existing file up to them.
 * Requests, meetings and meeting drafts have a table each; changes to a running draft's utterances
 * are kept in a fourth, whose rows go with their draft through the cascade. The statements
 * tolerate what already exists, so a new file and an older one take the same path: create what is
 * missing, add the later column, then build indexes and drop tables that are no longer used.
 */
import type { DatabaseSync } from "node:sqlite";

// The columns that lists read come first and the large ones last: SQLite walks through a row's
// pages in order, so that a column behind the audio would cost reading the audio.
const SCHEMA = `
CREATE TABLE IF NOT EXISTS request_runs (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  request_id TEXT NOT NULL UNIQUE,
  mode TEXT NOT NULL CHECK (mode IN ('transcription', 'dictation', 'copilot', 'copilot-chat')),
  status TEXT NOT NULL CHECK (status IN ('success', 'warning', 'error')),
  started_at TEXT NOT NULL,
  duration_ms INTEGER NOT NULL,
  audio_duration_ms INTEGER,
  audio_mime_type TEXT,
  audio_size_bytes INTEGER,
  screenshot_mime_type TEXT,
  screenshot_size_bytes INTEGER,
  window_info_json TEXT,
  error_message TEXT,
  warning_message TEXT,
  final_text TEXT,
  original_text TEXT,
  audio_blob BLOB,
  screenshot_blob BLOB
);
CREATE TABLE IF NOT EXISTS meeting_runs (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  request_id TEXT NOT NULL UNIQUE,
  execution_mode TEXT NOT NULL CHECK (execution_mode IN ('cloud', 'local')),
  started_at TEXT NOT NULL,
  completed_at TEXT NOT NULL,
  duration_ms INTEGER NOT NULL,
  speaker_count INTEGER,
  model_used TEXT,
  error_message TEXT,
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  mic_audio_mime_type TEXT,
  system_audio_mime_type TEXT,
  final_text TEXT,
  utterances_json TEXT,
  speaker_names_json TEXT,
  diagnostics_json TEXT,
  mic_audio_blob BLOB,
  system_audio_blob BLOB
);
CREATE TABLE IF NOT EXISTS meeting_drafts (
  request_id TEXT PRIMARY KEY,
  execution_mode TEXT NOT NULL CHECK (execution_mode IN ('cloud', 'local')),
  capture_mode TEXT NOT NULL CHECK (capture_mode IN ('both', 'microphone')),
  started_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  duration_ms INTEGER NOT NULL,
  utterances_json TEXT,
  speaker_names_json TEXT,
  diagnostics_json TEXT,
  status TEXT NOT NULL CHECK (status IN ('recording', 'finalizing', 'recoverable', 'failed')),
  error_message TEXT
);
CREATE TABLE IF NOT EXISTS meeting_draft_changes (
  id INTEGER PRIMARY KEY,
  request_id TEXT NOT NULL REFERENCES meeting_drafts (request_id) ON DELETE CASCADE,
  kept_count INTEGER NOT NULL,
  utterances_json TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS days_of_use (first_use TEXT NOT NULL);`;

/**
 * The pairs with mode or status let a filtered list read its rows already in order of their start.
 * The last one serves the cascade, which would otherwise scan the whole changes table for each
 * deleted draft.
 */
const INDEXES = `
CREATE INDEX IF NOT EXISTS idx_request_runs_started_at ON request_runs (started_at DESC);
CREATE INDEX IF NOT EXISTS idx_request_runs_mode_started ON request_runs (mode, started_at DESC);
CREATE INDEX IF NOT EXISTS idx_request_runs_status_started ON request_runs (status, started_at DESC);
CREATE INDEX IF NOT EXISTS idx_meeting_runs_created_at ON meeting_runs (created_at DESC);
CREATE INDEX IF NOT EXISTS idx_meeting_drafts_updated_at ON meeting_drafts (updated_at DESC);
CREATE INDEX IF NOT EXISTS idx_meeting_draft_changes_request_id
  ON meeting_draft_changes (request_id);`;

/**
 * Brings a file of this generation up to date; safe to repeat. Only additions belong here: a change
 * that existing files cannot take gets a new file name.
 */
export function ensureSchema(database: DatabaseSync): void {
  // The transaction opened here is committed by the last exec below. If a step in between throws,
  // nothing of the change has been committed to the file.
  database.exec(`BEGIN; ${SCHEMA}`);
  addAudioDuration(database);
  database.exec(`${INDEXES} DROP TABLE IF EXISTS voice_telemetry_outbox;
    DROP TABLE IF EXISTS request_drafts; DROP TABLE IF EXISTS application_starts; COMMIT;`);
}

/** Those that are missing. */
export function createTables(database: DatabaseSync): void {
  // Opens no transaction, so unlike ensureSchema it can run inside one of the caller's.
  database.exec(`${SCHEMA} ${INDEXES}`);
}

/**
 * SQLite has no IF NOT EXISTS for a column, so the duplicate error is the normal outcome wherever
 * the table already has it, new files included. In an older file the column is appended behind the
 * blobs, so rows have to be read by column name, not by position.
 */
function addAudioDuration(database: DatabaseSync): void {
  try {
    database.exec("ALTER TABLE request_runs ADD COLUMN audio_duration_ms INTEGER");
  } catch (error) {
    if (!String(error).includes("duplicate column name")) throw error;
  }
}
