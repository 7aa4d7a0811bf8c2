import { Check, TriangleAlert } from "lucide-react";
import { type FocusEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { toast } from "sonner";
import type { SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import { Button } from "../../ui/button.tsx";
import type { SaveHint } from "./local-models/local-model-save-hint.ts";
import { revealSettingsTarget } from "./reveal-settings-target.ts";
import { saveOperationOf, saveSettingsPage } from "./save-settings-page.ts";
import { settingsDraftController } from "./settings-draft-controller.ts";
import type { SettingsDraftSection } from "./settings-ui-store.ts";
import { usePassingText } from "./use-passing-text.ts";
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

interface SaveBarProps {
  page: SettingsSectionId;
  /** Empty while there is something to save. */
  outcome: string;
  isSaving: boolean;
  onSave: () => void;
  onDiscard: () => void;
}

function SaveBar({ page, outcome, isSaving, onSave, onDiscard }: SaveBarProps) {
  const hint = useSaveHint(page);
  const focus = useReturnedFocus();
  const isOver = outcome !== "";
  const reveal = () => {
    hint.prepare?.();
    requestAnimationFrame(() => revealSettingsTarget(hint.cardId, hint.actionId));
  };
  return (
    <div
      {...focus}
      // What a button of the page saves at once is done before the bar would show.
      className="slide-in-from-bottom-2 fade-in absolute inset-x-0 bottom-0 z-10 animate-in overflow-hidden border-t bg-card fill-mode-both px-6 py-3 delay-100 duration-200 [scrollbar-gutter:stable]"
    >
      <div className="mx-auto flex max-w-[980px] flex-wrap items-center justify-between gap-3">
        <div className="flex min-w-0 flex-1 basis-72 items-center gap-2 text-sm">
          {isOver && <Check aria-hidden className="size-4 shrink-0 text-primary" />}
          {hint.blocked && <TriangleAlert aria-hidden className="size-4 shrink-0 text-primary" />}
          <p id={GUIDANCE_ID} role="status">
            {outcome || <SettingsSaveHint hint={hint} onReveal={reveal} />}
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
          <Button
            variant="outline"
            className="aria-disabled:pointer-events-auto"
            aria-disabled={isOver}
            onClick={onDiscard}
          >
            Discard
          </Button>
          <Button
            aria-describedby={GUIDANCE_ID}
            aria-disabled={isOver || hint.blocked}
            // It leads to what is missing, so it can be pressed all the same.
            className="aria-disabled:pointer-events-auto aria-disabled:opacity-60"
            onClick={hint.blocked ? reveal : onSave}
          >
            Save changes
          </Button>
        </div>
      </div>
    </div>
  );
}

interface SettingsSaveBarProps {
  page: SettingsSectionId;
  section: SettingsDraftSection;
  isDirty: boolean;
}

/**
 * Shown while there is something to save, and for a moment after: the second press of a double
 * click would otherwise land on a setting that the bar had covered.
 */
export function SettingsSaveBar({ page, section, isDirty }: SettingsSaveBarProps) {
  const [isSaving, setSaving] = useState(false);
  const [outcome, setOutcome] = usePassingText();
  // Once nothing is unsaved any more, a failure told before would only confuse.
  useEffect(() => {
    if (isDirty) return () => void toast.dismiss(saveOperationOf(section));
  }, [isDirty, section]);
  if (!isDirty && !isSaving && !outcome) return null;

  const save = async () => {
    // The second press of a double click has nothing left to save.
    if (!settingsDraftController.wouldLoseChanges(section)) return;
    setSaving(true);
    if (await saveSettingsPage(page)) setOutcome("Settings saved");
    setSaving(false);
  };
  const discard = () => {
    if (!isDirty) return;
    settingsDraftController.discard(section);
    setOutcome("Changes discarded");
  };
  return (
    <SaveBar
      page={page}
      outcome={isDirty || isSaving ? "" : outcome}
      isSaving={isSaving}
      onSave={save}
      onDiscard={discard}
    />
  );
}
