import type { ReactNode } from "react";
import { formatShortcutDisplayText } from "../../../src/shared/settings/hotkey-grammar.ts";
import { Switch } from "../../ui/switch.tsx";
import { ShortcutTextBadge } from "../layout/shortcut-text-badge.tsx";
import { useShortcuts } from "../state/use-shortcuts.ts";
import { useAiRewrite } from "./use-ai-rewrite.ts";

function Item({ label, children }: { label: string; children: ReactNode }) {
  return (
    <span className="flex items-center gap-2">
      {label}
      {children}
    </span>
  );
}

/** A change holds for one recording when the settings say how each starts. */
const HINT = "Settings → Dictation Mode decides how new recordings start.";

const Divider = () => <span aria-hidden className="h-4 border-l" />;

export function ShortcutRow() {
  const shortcuts = useShortcuts();
  const { isOn, isDisabled, reason, change } = useAiRewrite();
  const display = (shortcut: string | undefined) => (
    <ShortcutTextBadge>{formatShortcutDisplayText(shortcut) || "Not set"}</ShortcutTextBadge>
  );
  return (
    <div className="flex flex-wrap items-center justify-center gap-x-4 gap-y-2 text-muted-foreground text-sm">
      <Item label="Dictation">{display(shortcuts?.baseAssistantHotkey)}</Item>
      <Divider />
      <Item label="Copilot">{display(shortcuts?.copilotLatchHotkey)}</Item>
      <Divider />
      <Item label="AI rewrite">
        <span title={reason || HINT} className="flex">
          <Switch
            aria-label="Toggle AI rewrite"
            aria-describedby="ai-rewrite-reason"
            checked={isOn}
            // Not disabled: nobody could reach it by keyboard to hear why.
            aria-disabled={isDisabled}
            onCheckedChange={(wanted) => !isDisabled && change(wanted)}
          />
        </span>
        <span id="ai-rewrite-reason" className="sr-only">
          {reason || HINT}
        </span>
      </Item>
    </div>
  );
}
