import type { CloudErrorBody } from "../../src/shared/cloud/protocol.ts";

/** What the service answers in place of what was asked for. */
export class Refusal extends Error {
  readonly status: number;
  readonly body: CloudErrorBody;
  constructor(status: number, code: string, message: string, more: object = {}) {
    super(message);
    this.status = status;
    this.body = { error: message, message, code, ...more };
  }
}
