const SEEN_KEY = "tovrin.overlay.idle-hint.v1.seen";
const SHOW_DELAY_MS = 300;
const SHOWN_FOR_MS = 4000;

function readSeen(): boolean {
  try {
    return localStorage.getItem(SEEN_KEY) === "true";
  } catch {
    return false;
  }
}

function writeSeen(): void {
  try {
    localStorage.setItem(SEEN_KEY, "true");
  } catch {
    // Without storage the hint shows once more after the next start.
  }
}

/** Tells once per installation what the mini bar can do. */
export function createIdleHint(setShown: (shown: boolean) => void) {
  let seen: boolean | null = null;
  let showTimer: ReturnType<typeof setTimeout> | undefined;
  let hideTimer: ReturnType<typeof setTimeout> | undefined;

  function cancel(): void {
    clearTimeout(showTimer);
    clearTimeout(hideTimer);
    showTimer = undefined;
    setShown(false);
  }

  function show(): void {
    showTimer = undefined;
    seen = true;
    writeSeen();
    setShown(true);
    hideTimer = setTimeout(() => setShown(false), SHOWN_FOR_MS);
  }

  return {
    schedule(): void {
      seen ??= readSeen();
      if (!seen && showTimer === undefined) showTimer = setTimeout(show, SHOW_DELAY_MS);
    },
    cancel,
  };
}
