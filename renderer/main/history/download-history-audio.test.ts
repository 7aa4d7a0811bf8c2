import { expect, it } from "vitest";
import { buildAudioDownloadFileName } from "./download-history-audio.ts";

const startedAt = new Date(2026, 2, 7, 9, 5, 3).toISOString();

it.each([
  ["dictation", startedAt, "audio/webm;codecs=opus", "tovrin-dictation-20260307-090503.webm"],
  ["copilot-chat", "at some time", "audio/ogg", "tovrin-copilot-chat-audio.ogg"],
  ["Copilot Chat!", startedAt, "audio/x-wav", "tovrin-copilot-chat-20260307-090503.wav"],
  ["?!", startedAt, "audio/mp4", "tovrin-request-20260307-090503.m4a"],
])("names the recording of a %s", (mode, start, type, name) => {
  expect(buildAudioDownloadFileName({ mode, startedAt: start }, type)).toBe(name);
});
