import type { OperationResult } from "../../../src/shared/ipc/operation-result.ts";
import type { AppConfig } from "../../../src/shared/settings/app-config.ts";

/** How one page's draft relates to the settings, and who saves it. */
export interface SettingsSection<Draft> {
  /** The draft that the settings imply. Its fields always come in the same order. */
  project(config: AppConfig): Draft;
  /** For a draft that has more than one form; the others are kept as they were given. */
  normalize?(draft: Draft): Draft;
  save(draft: Draft, config: AppConfig): Promise<OperationResult<{ config: AppConfig }>>;
  /** What else is to follow a draft that the page now shows. */
  onShown?(draft: Draft): void;
}
