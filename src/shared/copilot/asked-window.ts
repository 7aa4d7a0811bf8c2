import { bridge } from "../ipc/page-bridge.ts";
import { type ActiveWindowInfo, EMPTY_ACTIVE_WINDOW } from "../native/active-window-info.ts";

// Questions are about the window that the user works in, and our own may stand in front of it. They
// are told by their whole titles: a browser that shows our web site has more in its title.

const MAIN = "Tovrin";
const PANEL = "Copilot Chat";
const FLOATING = [PANEL, "Tovrin overlay", "Tovrin live preview"];

/**
 * The first one behind it that is none of ours. The system lists them from the front to the back, but
 * before all others those that are kept on top, as the panel is, and maybe a film.
 */
async function findWindowBehind(front: string): Promise<ActiveWindowInfo | null> {
  const windows = await bridge().getDesktopSources(["window"]);
  const behind = windows
    .slice(windows.findIndex(({ name }) => name === front) + 1)
    .find(({ name, isKeptOnTop }) => !isKeptOnTop && !FLOATING.includes(name));
  return behind ? { ...EMPTY_ACTIVE_WINDOW, hwnd: behind.hwnd, title: behind.name } : null;
}

/** For a spoken question: the panel leaves in sight what it is about, and the main window covers it. */
export async function findSpokenOfWindow(
  front: ActiveWindowInfo | null,
): Promise<ActiveWindowInfo | null> {
  const window = front?.title === PANEL ? await findWindowBehind(PANEL) : front;
  return window?.title === MAIN ? null : window;
}

/** For a question that is begun in the main window: the one that its user came from. */
export async function findLeftWindow(
  front: ActiveWindowInfo | null,
): Promise<ActiveWindowInfo | null> {
  return front?.title === MAIN ? findWindowBehind(MAIN) : front;
}
