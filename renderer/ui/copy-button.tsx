/*
 * Draws an icon button that writes its text to the clipboard through the page bridge and shows for
 * a moment how that went. The outcome moves the state from ready to copied or failed, and a timer
 * moves it back.
 */
import { Check, Copy, X } from "lucide-react";
import { useEffect, useState } from "react";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import { Button } from "./button.tsx";

const FEEDBACK_MS = 1200;

const STATES = {
  ready: { Icon: Copy, title: "Copy" },
  copied: { Icon: Check, title: "Copied" },
  failed: { Icon: X, title: "Copy failed" },
};

export function CopyButton({ text }: { text: string }) {
  const [state, setState] = useState<keyof typeof STATES>("ready");
  const { Icon, title } = STATES[state];

  // A second copy with the same outcome leaves the state as it is, so the timer isn't started
  // anew: copied at 0 and at 1000 ms, the button is ready again at 1200.
  useEffect(() => {
    if (state === "ready") return;
    const timer = setTimeout(() => setState("ready"), FEEDBACK_MS);
    return () => clearTimeout(timer);
  }, [state]);

  // A reply without success and a request that is rejected look the same to the user.
  const copy = () =>
    bridge()
      .writeClipboard(text)
      .then(
        ({ success }) => setState(success ? "copied" : "failed"),
        () => setState("failed"),
      );

  return (
    <Button variant="ghost" size="icon" aria-label={title} title={title} onClick={copy}>
      <Icon className="size-4" />
    </Button>
  );
}
