/*
 * Shows a shortcut string as a row of keycaps with plus signs between them. The whole row is one
 * image to a screen reader, named by the same keys.
 */
import { Fragment } from "react";
import { formatShortcutDisplay } from "../../src/shared/settings/hotkey-grammar.ts";
import { Keycap, type KeycapProps } from "./keycap.tsx";

interface ShortcutKeycapsProps {
  shortcut: string;
  size?: KeycapProps["size"];
}

/** A shortcut the way it stands on the keyboard. */
export function ShortcutKeycaps({ shortcut, size = "default" }: ShortcutKeycapsProps) {
  const keys = formatShortcutDisplay(shortcut);
  if (keys.length === 0) keys.push("Not set");
  return (
    <span role="img" aria-label={keys.join(" + ")} className="inline-flex items-center gap-1">
      {keys.map((key, index) => (
        <Fragment key={key}>
          {index > 0 && <span className="text-muted-foreground text-xs">+</span>}
          <Keycap size={size}>{key}</Keycap>
        </Fragment>
      ))}
    </span>
  );
}
