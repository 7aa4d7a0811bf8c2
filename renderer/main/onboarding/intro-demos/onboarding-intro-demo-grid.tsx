/*
 * Lays the intro demos out in two columns; auto-rows-fr gives both rows the same height, however
 * much each card holds.
 */
import { CopilotDemoCard } from "./copilot-demo-card.tsx";
import { DictationDemoCard } from "./dictation-demo-card.tsx";
import { StatsDemoCard } from "./stats-demo-card.tsx";
import { TimeSavedDemoCard } from "./time-saved-demo-card.tsx";

export function OnboardingIntroDemoGrid() {
  return (
    <div className="grid auto-rows-fr grid-cols-2 gap-4">
      <TimeSavedDemoCard />
      <CopilotDemoCard />
      <DictationDemoCard />
      <StatsDemoCard />
    </div>
  );
}
