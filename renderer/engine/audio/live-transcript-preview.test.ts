import { beforeEach, expect, test, vi } from "vitest";
import { isBoundedValue } from "../../../src/shared/ipc/value-limits.ts";
import {
  createLiveTranscriptPreviewPublisher,
  MAX_LIVE_TRANSCRIPT_PREVIEW_CHARS,
  normalizeLiveTranscriptPreview,
} from "./live-transcript-preview.ts";

beforeEach(() => {
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

function record() {
  const shown: string[] = [];
  const publisher = createLiveTranscriptPreviewPublisher((text, { final }) => {
    shown.push(final ? `${text}!` : text);
  });
  return { shown, publisher };
}

test("a burst shows once, with its newest text, 75 ms after it began", () => {
  const { shown, publisher } = record();
  publisher.update("one");
  vi.advanceTimersByTime(50);
  publisher.update("one two");
  vi.advanceTimersByTime(24);
  expect(shown).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(shown).toEqual(["one two"]);
});

test("a final text shows at once and replaces what was waiting", () => {
  const { shown, publisher } = record();
  publisher.update("half");
  publisher.update("whole", { final: true });
  vi.runAllTimers();
  publisher.update("whole", { final: true });
  expect(shown).toEqual(["whole!"]);
});

test("the same text shows again only as final; a detour back to it shows nothing", () => {
  const { shown, publisher } = record();
  publisher.update("text");
  vi.runAllTimers();
  publisher.update("other");
  publisher.update("text");
  vi.runAllTimers();
  publisher.update("text", { final: true });
  expect(shown).toEqual(["text", "text!"]);
});

test("what still waits at the end is shown", () => {
  const { shown, publisher } = record();
  publisher.update("last words");
  publisher.dispose();
  vi.runAllTimers();
  expect(shown).toEqual(["last words"]);
});

test("a preview keeps the newest text", () => {
  const longest = "x".repeat(MAX_LIVE_TRANSCRIPT_PREVIEW_CHARS);
  expect(normalizeLiveTranscriptPreview(`a${longest}`)).toEqual({ text: longest, truncated: true });
  expect(normalizeLiveTranscriptPreview(longest).truncated).toBe(false);
  expect(isBoundedValue(longest)).toBe(true);
  const spaced = "\u00a0 two \n\t words ";
  expect(normalizeLiveTranscriptPreview(spaced).text).toBe("two \n\t words");
  expect(normalizeLiveTranscriptPreview(spaced, { collapseWhitespace: true }).text).toBe(
    "two words",
  );
});
