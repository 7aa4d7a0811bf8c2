import { TriangleAlert } from "lucide-react";
import { type FocusEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { toast } from "sonner";
import type { SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import { Button } from "../../ui/button.tsx";
import type { SaveHint } from "./local-models/local-model-save-hint.ts";
import { revealSettingsTarget } from "./reveal-settings-target.ts";
import { saveOperationOf, saveSettingsPage } from "./save-settings-page.ts";
import { settingsDraftController } from "./settings-draft-controller.ts";
import type { SettingsDraftSection } from "./settings-ui-store.ts";
import { useSaveHint } from "./use-save-hint.ts";

const GUIDANCE_ID = "settings-save-guidance";

function SettingsSaveHint({ hint, onReveal }: { hint: SaveHint; onReveal: () => void }) {
  const { text, linkLabel } = hint;
  const start = linkLabel ? text.indexOf(linkLabel) : -1;
  if (start < 0) return text || "You have unsaved changes";
  return (
    <>
      {text.slice(0, start)}
      <Button variant="link" className="h-auto p-0" onClick={onReveal}>
        {linkLabel}
      </Button>
      {text.slice(start + linkLabel.length)}
    </>
  );
}

/** The bar goes when all is saved; the focus then returns to the control that it came from. */
function useReturnedFocus() {
  const bar = useRef<HTMLDivElement>(null);
  const origin = useRef<HTMLElement | null>(null);
  useLayoutEffect(() => {
    const element = bar.current;
    return () => {
      if (element?.contains(document.activeElement)) origin.current?.focus({ preventScroll: true });
    };
  }, []);
  return {
    ref: bar,
    onFocus({ currentTarget, relatedTarget }: FocusEvent) {
      if (currentTarget.contains(relatedTarget)) return;
      origin.current = relatedTarget instanceof HTMLElement ? relatedTarget : null;
    },
  };
}

interface SettingsSaveBarProps {
  page: SettingsSectionId;
  section: SettingsDraftSection;
}

export function SettingsSaveBar({ page, section }: SettingsSaveBarProps) {
  const hint = useSaveHint(page);
  const [isSaving, setSaving] = useState(false);
  const focus = useReturnedFocus();
  // Once nothing is unsaved any more, a failure told before would only confuse.
  useEffect(() => () => void toast.dismiss(saveOperationOf(section)), [section]);
  const reveal = () => revealSettingsTarget(hint.cardId, hint.actionId);
  const save = async () => {
    setSaving(true);
    await saveSettingsPage(page);
    setSaving(false);
  };
  return (
    <div
      {...focus}
      className="slide-in-from-bottom-2 fade-in absolute inset-x-0 bottom-0 z-10 animate-in overflow-hidden border-t bg-card px-6 py-3 duration-200 [scrollbar-gutter:stable]"
    >
      <div className="mx-auto flex max-w-[980px] flex-wrap items-center justify-between gap-3">
        <div className="flex min-w-0 flex-1 basis-72 items-center gap-2 text-sm">
          {hint.blocked && <TriangleAlert aria-hidden className="size-4 shrink-0 text-primary" />}
          <p id={GUIDANCE_ID}>
            <SettingsSaveHint hint={hint} onReveal={reveal} />
          </p>
          {isSaving && (
            // Most saves are over before it shows.
            <span
              role="status"
              className="fade-in-0 animate-in fill-mode-both text-muted-foreground delay-150"
            >
              Saving...
            </span>
          )}
        </div>
        <div className="ml-auto flex gap-2">
          <Button variant="outline" onClick={() => settingsDraftController.discard(section)}>
            Discard
          </Button>
          <Button
            aria-describedby={GUIDANCE_ID}
            aria-disabled={hint.blocked}
            // It leads to what is missing, so it can be pressed all the same.
            className="aria-disabled:pointer-events-auto aria-disabled:opacity-60"
            onClick={hint.blocked ? reveal : save}
          >
            Save changes
          </Button>
        </div>
      </div>
    </div>
  );
}
