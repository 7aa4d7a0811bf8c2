import { app } from "electron";
import { fieldsOf } from "../../shared/value-kinds.ts";
import { resolveNativeBinaryPath } from "../native/native-binary-path.ts";
import { PersistentJsonHelper } from "../native/persistent-json-helper.ts";
import {
  checkLocalCleanupModel,
  getLocalCleanupModelPath,
  getLocalCleanupModelStatus,
} from "./cleanup-model.ts";

const LOAD_TIMEOUT_MS = 180_000;
const CLEANUP_TIMEOUT_MS = 30_000;
const IDLE_LIMIT_MS = 10 * 60_000;

type LocalCleanupResult = { text: string; diagnostics: Record<string, unknown> };

/** Tidies dictated texts on this computer, one after another, and lets go of the model when idle. */
export class LocalCleanupService {
  readonly #helper: PersistentJsonHelper;
  #isLoaded = false;
  #isChangingModel = false;
  /** Called and not yet finished, also those that wait for their turn. */
  #pendingCount = 0;
  #lastInQueue: Promise<unknown> = Promise.resolve();
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(helper = createCleanupHelper()) {
    this.#helper = helper;
    const forgetModel = () => {
      this.#isLoaded = false;
    };
    helper.on("exit", forgetModel);
    helper.on("error", (error) => {
      console.warn("[local-cleanup]", error.message);
      forgetModel();
    });
  }

  cleanupText(text: string): Promise<LocalCleanupResult> {
    return this.#inTurn(() => this.#cleanNow(text));
  }

  /** For a text that is still being spoken. What goes wrong is told when it is to be tidied. */
  async loadAhead(): Promise<void> {
    await this.#inTurn(() => this.#ensureLoaded()).catch(() => {});
    // Nothing may come of the recording.
    this.#scheduleIdleStop();
  }

  /** Runs `mutation` while the helper holds none of the model's files. */
  async withModelFilesReleased<Result>(mutation: () => Result | Promise<Result>): Promise<Result> {
    if (this.#isChangingModel) throw new Error("A cleanup model change is already in progress.");
    if (this.#pendingCount > 0) {
      throw new Error("Wait for Tovrin Cleanup to finish before changing its model files.");
    }
    this.#isChangingModel = true;
    try {
      this.#isLoaded = false;
      await this.#helper.stopForReuseAndWait();
      return await mutation();
    } finally {
      this.#isChangingModel = false;
    }
  }

  shutdown(): void {
    clearTimeout(this.#idleTimer);
    this.#helper.stop();
  }

  async #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#refuseDuringModelChange();
    this.#pendingCount += 1;
    const result = this.#lastInQueue.then(work);
    this.#lastInQueue = result.catch(() => {});
    try {
      return await result;
    } finally {
      this.#pendingCount -= 1;
    }
  }

  async #cleanNow(text: string): Promise<LocalCleanupResult> {
    await this.#ensureLoaded();
    this.#scheduleIdleStop();
    const answer = await this.#helper.request(
      "cleanup_text",
      { text },
      { timeoutMs: CLEANUP_TIMEOUT_MS },
    );
    return {
      text: typeof answer.text === "string" ? answer.text : "",
      diagnostics: fieldsOf(answer.diagnostics),
    };
  }

  async #ensureLoaded(): Promise<void> {
    this.#refuseDuringModelChange();
    if (!getLocalCleanupModelStatus().downloaded) {
      throw new Error(
        "Tovrin Cleanup is not downloaded. Open Settings → Dictation Mode to download it.",
      );
    }
    if (this.#isLoaded) return;
    if ((await checkLocalCleanupModel()).outcome !== "healthy") {
      throw new Error("Installed cleanup model failed verification.");
    }
    const modelPath = getLocalCleanupModelPath();
    await this.#helper.request("cleanup_load", { modelPath }, { timeoutMs: LOAD_TIMEOUT_MS });
    this.#isLoaded = true;
  }

  #refuseDuringModelChange(): void {
    if (!this.#isChangingModel) return;
    throw new Error("Wait for the cleanup model change to finish before using Tovrin Cleanup.");
  }

  /** The model takes memory that other programs could use. */
  #scheduleIdleStop(): void {
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => {
      if (this.#pendingCount > 0) return;
      this.#helper.stopForReuse();
      this.#isLoaded = false;
    }, IDLE_LIMIT_MS).unref();
  }
}

const createCleanupHelper = (): PersistentJsonHelper =>
  new PersistentJsonHelper({
    name: "offline-cleanup",
    binaryPath: () => resolveNativeBinaryPath("local-cleanup", { isPackaged: app.isPackaged }),
  });

let service: LocalCleanupService | null = null;

export function getLocalCleanupService(): LocalCleanupService {
  service ??= new LocalCleanupService();
  return service;
}

export function stopLocalCleanupService(): void {
  service?.shutdown();
}
