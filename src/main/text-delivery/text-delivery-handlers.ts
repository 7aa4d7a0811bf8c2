import { clipboard } from "electron";
import type { PasteTextOptions } from "../../shared/native/text-delivery.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { registerHotkey } from "../hotkeys/hotkeys.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { getActiveWindowInfo } from "../native/active-window.ts";
import { updateIndicatorStatusText } from "../overlay/overlay-indicator.ts";
import type { PasteReleaseHooks } from "./paste-release-guard.ts";
import { pasteText } from "./paste-text.ts";
import { typeText } from "./type-text.ts";
import { writeClipboardText } from "./write-clipboard-text.ts";

const MAX_CLIPBOARD_CHARS = 12_000;

export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  registry.handle("write-clipboard", async (_sender, text) => {
    await writeClipboardText(String(text ?? ""));
    return { success: true };
  });
  registry.handle("read-clipboard-text", readClipboardText);
  registry.handle("paste-text", async (_sender, text, options) => {
    try {
      const result = await pasteText(text, readPasteOptions(options));
      ctx.onTextDelivered(
        result.channel === "clipboard-fallback" ? "clipboard_fallback" : "pasted",
      );
      return result;
    } catch (error) {
      ctx.onTextDelivered("failed");
      throw error;
    }
  });
  registry.handle("type-text", async (_sender, text) => {
    try {
      const result = await typeText(text);
      ctx.onTextDelivered("typed");
      return result;
    } catch (error) {
      ctx.onTextDelivered("failed");
      throw error;
    }
  });
}

/** Takes over nothing but the page's own option, so that a page can't supply the hooks. */
function readPasteOptions(options: PasteTextOptions = {}): PasteTextOptions & PasteReleaseHooks {
  const polish = options.polish === true;
  if (process.platform === "darwin") return { polish };
  return {
    polish,
    _getPressedGestureKeys: registerHotkey.getPressedGestureKeys,
    _waitForGestureKeysReleased: registerHotkey.waitForGestureKeysReleased,
    _readActiveWindowInfo: () => getActiveWindowInfo({ fresh: true }),
    _onHotkeyReleaseWait: () => updateIndicatorStatusText("Pasting..."),
  };
}

async function readClipboardText(): Promise<string> {
  const text = await clipboard.readText().catch(() => "");
  return text.trim().slice(0, MAX_CLIPBOARD_CHARS);
}
