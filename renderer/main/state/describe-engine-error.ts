import { explainCurableCause } from "../../../src/shared/errors/user-facing-error.ts";

/**
 * The engine's error line also carries good news and notices that other views sent there, and a
 * failed request in the history keeps its sentence. Only a technical text with a known cause is put
 * into better words.
 */
export const describeEngineError = (text: string): string => explainCurableCause(text) ?? text;
