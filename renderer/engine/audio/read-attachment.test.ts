import { expect, it } from "vitest";
import { RICH_MEDIA_VALUE_LIMITS } from "../../../src/shared/ipc/value-limits.ts";
import { readSound } from "./read-attachment.ts";

const { maxBinaryBytes } = RICH_MEDIA_VALUE_LIMITS;

it.each([
  { type: "audio/wav", size: maxBinaryBytes, read: maxBinaryBytes },
  // The controller has it.
  { type: "audio/wav", size: maxBinaryBytes + 1, read: undefined },
  { type: "audio/webm;codecs=opus", size: maxBinaryBytes + 1, read: maxBinaryBytes },
])("reads as much of $size bytes of $type as a channel takes", async ({ type, size, read }) => {
  const sound = await readSound(new Blob([new Uint8Array(size)], { type }));
  expect(sound?.bytes.length).toBe(read);
  if (sound) expect(sound.mimeType).toBe(type);
});
