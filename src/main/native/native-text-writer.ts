import { createPerCommandHelper } from "./per-command-helper.ts";

export const {
  prepare: prepareNativeTextWriter,
  exec: execNativeTextWriterJson,
  stop: stopNativeTextWriter,
} = createPerCommandHelper<"paste" | "paste_insert" | "copy_selection" | "activate_window">(
  "text-writer",
);
