import { useEffect, useState } from "react";
import {
  OVERLAY_MAX_SCALE,
  OVERLAY_MIN_SCALE,
} from "../../../src/shared/overlay/overlay-geometry.ts";
import { Button } from "../../ui/button.tsx";
import { Slider } from "../../ui/slider.tsx";
import { SettingsCard } from "../layout/settings-card.tsx";
import { SettingsRow } from "../layout/settings-row.tsx";
import { canHideFromCapture } from "./platform-family.ts";
import { saveSettingsPage } from "./save-settings-page.ts";
import { SwitchRow } from "./switch-row.tsx";
import { usePassingText } from "./use-passing-text.ts";
import { useSettingsSection } from "./use-settings-section.ts";

interface ShareRowProps {
  title: string;
  description: string;
  /** The slider's value as text, 1 for 100 %. */
  value: string;
  min: number;
  max: number;
  step: number;
  onChange: (value: string) => void;
}

function ShareRow({ title, description, value, min, max, step, onChange }: ShareRowProps) {
  const share = Math.min(max, Math.max(min, Number(value)));
  const percent = `${Math.round(share * 100)}%`;
  return (
    <SettingsRow
      title={title}
      description={description}
      control={
        <div className="flex w-56 items-center gap-3">
          <Slider
            aria-label={title}
            aria-valuetext={percent}
            value={[share]}
            min={min}
            max={max}
            step={step}
            onValueChange={([next = share]) => onChange(next.toFixed(2))}
          />
          <span aria-hidden className="w-12 text-right text-sm tabular-nums">
            {percent}
          </span>
        </div>
      }
    />
  );
}

/** True until the end of the snooze, which may come while the page is shown. */
function useIsSnoozed(untilMs: number): boolean {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const leftMs = untilMs - Date.now();
    if (leftMs <= 0) return;
    const timer = setTimeout(() => setNow(Date.now()), leftMs + 1);
    return () => clearTimeout(timer);
  }, [untilMs]);
  return untilMs > now;
}

export function MiniBarCard() {
  const { draft, change } = useSettingsSection("app");
  const isSnoozed = useIsSnoozed(draft.overlayIdleQuickLineSnoozedUntilMs);
  const [woken, setWoken] = usePassingText();
  const canHide = canHideFromCapture();
  const unsnooze = async () => {
    setWoken("Mini bar is back");
    change({ overlayIdleQuickLineSnoozedUntilMs: 0 });
    if (!(await saveSettingsPage("app"))) setWoken("");
  };
  return (
    <SettingsCard title="Mini bar settings">
      <SwitchRow
        title="Keep mini bar visible at all times"
        description="Keep the mini bar available at all times so you can start dictation with the mouse."
        checked={draft.overlayIdleQuickLineEnabled}
        onChange={(overlayIdleQuickLineEnabled) => change({ overlayIdleQuickLineEnabled })}
      />
      {(isSnoozed || woken) && (
        <SettingsRow
          title={woken || "Mini bar is snoozed"}
          description={
            woken
              ? "You can start dictation with the mouse again."
              : "The mini bar will return automatically when its snooze period ends."
          }
          control={
            <Button
              variant="outline"
              // It takes the second press too, which would mark a text elsewhere.
              className="aria-disabled:pointer-events-auto"
              outOfUse={woken !== ""}
              onClick={unsnooze}
            >
              Unsnooze mini bar
            </Button>
          }
        />
      )}
      <SwitchRow
        title="Follow active display"
        description="Move the mini bar to the bottom of the display where your cursor is."
        checked={draft.overlayPositionMode !== "fixed"}
        onChange={(follows) =>
          change({ overlayPositionMode: follows ? "cursor-display" : "fixed" })
        }
      />
      <SwitchRow
        title="Hide during screen sharing"
        description={
          canHide
            ? "Keep the mini bar out of supported screen shares and recordings."
            : "Available on Windows and macOS only."
        }
        checked={canHide && draft.overlayExcludeCapture}
        disabled={!canHide}
        onChange={(overlayExcludeCapture) => change({ overlayExcludeCapture })}
      />
      <ShareRow
        title="Mini bar opacity"
        description="Adjust how visible the mini bar is."
        value={draft.overlayOpacity}
        min={0.1}
        max={1}
        step={0.05}
        onChange={(overlayOpacity) => change({ overlayOpacity })}
      />
      <ShareRow
        title="Mini bar size"
        description="Adjust the size of the mini bar and its controls."
        value={draft.overlaySizeScale}
        min={OVERLAY_MIN_SCALE}
        max={OVERLAY_MAX_SCALE}
        step={0.1}
        onChange={(overlaySizeScale) => change({ overlaySizeScale })}
      />
    </SettingsCard>
  );
}
