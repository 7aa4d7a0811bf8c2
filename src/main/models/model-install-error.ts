/** A failed step of an install: which one, and at which file. */
export class ModelInstallError extends Error {
  readonly phase: string;
  readonly file: string;

  constructor(message: string, phase: string, { file = "", cause }: ErrorDetails = {}) {
    super(message, { cause });
    this.phase = phase;
    this.file = file;
  }
}

type ErrorDetails = { file?: string; cause?: unknown };
