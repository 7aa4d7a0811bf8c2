import type { TraceDetail } from "../history/trace-detail.ts";

/** What a page may ask of a paste; the controller adds its own hooks. */
export type PasteTextOptions = {
  polish?: boolean;
};

export type TextWriterReply = Record<string, unknown>;

export type PasteTextResult = {
  success: true;
  /** Only there when the text was left on the clipboard without a confirmed paste. */
  channel?: "clipboard-fallback";
  deliveryError?: string;
  traceDetails: TraceDetail[];
  insertedText: string;
  polishDecisions: string[];
  helperResult?: TextWriterReply;
};

export type TypeTextResult =
  | PasteTextResult
  | {
      success: true;
      traceDetails: TraceDetail[];
      insertedText: string;
      helperResult: TextWriterReply;
      clipboardReadbackMatches?: boolean;
    };

export type TextDeliveryOutcome = "pasted" | "typed" | "clipboard_fallback" | "failed";
