import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import type { StartupRendererMilestone } from "../../src/shared/ipc/startup-milestones.ts";

const reported = new Set<StartupRendererMilestone>();

/** Each stage counts once a page load, however often a view mounts. */
export function reportStartupMilestone(stage: StartupRendererMilestone): void {
  if (reported.has(stage)) return;
  reported.add(stage);
  bridge().notifyStartupMilestone(stage, performance.now());
}
