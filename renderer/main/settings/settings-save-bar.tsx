import { TriangleAlert } from "lucide-react";
import type { SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import { Button } from "../../ui/button.tsx";
import type { SaveHint } from "./local-model-save-hint.ts";
import { revealSettingsTarget } from "./reveal-settings-target.ts";
import { saveSettingsPage } from "./save-settings-page.ts";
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

export interface SettingsSaveBarProps {
  page: SettingsSectionId;
  section: SettingsDraftSection;
}

export function SettingsSaveBar({ page, section }: SettingsSaveBarProps) {
  const hint = useSaveHint(page);
  const reveal = () => revealSettingsTarget(hint.cardId, hint.actionId);
  return (
    <div className="slide-in-from-bottom-2 fade-in absolute inset-x-0 bottom-0 z-10 animate-in border-t bg-card px-6 py-3 duration-200">
      <div className="mx-auto flex max-w-[980px] flex-wrap items-center justify-between gap-3">
        <div className="flex min-w-0 items-center gap-2 text-sm">
          {hint.blocked && <TriangleAlert aria-hidden className="size-4 shrink-0 text-primary" />}
          <p id={GUIDANCE_ID}>
            <SettingsSaveHint hint={hint} onReveal={reveal} />
          </p>
        </div>
        <div className="ml-auto flex gap-2">
          <Button variant="outline" onClick={() => settingsDraftController.discard(section)}>
            Discard
          </Button>
          <Button
            aria-describedby={GUIDANCE_ID}
            aria-disabled={hint.blocked}
            className={hint.blocked ? "opacity-60" : ""}
            onClick={() => (hint.blocked ? reveal() : saveSettingsPage(page))}
          >
            Save changes
          </Button>
        </div>
      </div>
    </div>
  );
}
