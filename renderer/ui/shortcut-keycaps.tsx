import { Fragment } from "react";
import { formatShortcutDisplay } from "../../src/shared/settings/hotkey-grammar.ts";

function Keycap({ children }: { children: string }) {
  return (
    <kbd className="inline-flex h-6 min-w-6 items-center justify-center rounded-md border border-b-2 bg-card px-1.5 font-medium font-sans text-foreground text-xs">
      {children}
    </kbd>
  );
}

/** A shortcut the way it stands on the keyboard. */
export function ShortcutKeycaps({ shortcut }: { shortcut: string }) {
  const keys = formatShortcutDisplay(shortcut);
  if (keys.length === 0) keys.push("Not set");
  return (
    <span role="img" aria-label={keys.join(" + ")} className="inline-flex items-center gap-1">
      {keys.map((key, index) => (
        <Fragment key={key}>
          {index > 0 && <span className="text-muted-foreground text-xs">+</span>}
          <Keycap>{key}</Keycap>
        </Fragment>
      ))}
    </span>
  );
}
