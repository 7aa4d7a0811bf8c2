/** Whatever was in the way may be gone by then: a full disk has room again. */
const LATER_TRY_DELAY_MS = 10_000;

/** By request id, each with the way to save it. The next meeting may be on the screen by then. */
const unsaved = new Map<string, () => Promise<void>>();
let laterTry: ReturnType<typeof setTimeout> | undefined;

export const isUnsavedMeeting = (requestId: string) => unsaved.has(requestId);
export const forgetUnsavedMeeting = (requestId: string) => unsaved.delete(requestId);

function tryLater(): void {
  clearTimeout(laterTry);
  laterTry = unsaved.size > 0 ? setTimeout(saveUnsavedMeetings, LATER_TRY_DELAY_MS) : undefined;
}

/** `save` rejects for as long as it can't be done. */
export function saveMeetingLater(requestId: string, save: () => Promise<void>): void {
  unsaved.set(requestId, save);
  tryLater();
}

/** Also for whoever can't wait for the next try. It never rejects. */
export async function saveUnsavedMeetings(): Promise<void> {
  for (const [requestId, save] of unsaved) {
    await save().then(
      () => unsaved.delete(requestId),
      () => {},
    );
  }
  tryLater();
}
