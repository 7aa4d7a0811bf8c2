/**
 * A page's first audio graph starts the browser's audio service, which takes Chromium 0.4 s and
 * more. Done once while nobody waits, the first recording begins as fast as every later one. No
 * microphone is opened.
 */
export async function warmUpAudio(): Promise<void> {
  if (typeof AudioContext !== "function") return;
  await new AudioContext().close();
}
