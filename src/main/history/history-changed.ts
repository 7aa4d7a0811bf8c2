import type { ActivityKind } from "../../shared/history/history-records.ts";
import { createNotice } from "../../shared/notice.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";

/** Something was saved, by whatever page or by the controller itself, or has grown too old to be kept. */
export const historyChanged = createNotice<ActivityKind>("History");

/** A request was deleted, or all of them were, and with them whatever was to become one. */
export const requestErased = createNotice<string | null>("Request erased");

/** It isn't written, and Tovrin is closed before its user could read of that. */
export const requestClosedOver = createNotice<string>("Request closed over");

/** No sound is to be saved any more, nor any of what is being said. */
export const soundRefused = createNotice("Sound refused");

export function refuseSoundUnlessSaved({ app }: AppConfig): void {
  if (!app.privacy.persistAudio) soundRefused.emit();
}
