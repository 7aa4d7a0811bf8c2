/**
 * A graph plays to an output device, though nobody hears it. When that device goes, the browser halts
 * the graph, and whoever speaks on is heard no more. Answers how to let it rest.
 */
export function keepGraphRunning(context: AudioContext): () => void {
  const resume = () => {
    if (context.state !== "running" && context.state !== "closed") context.resume().catch(() => {});
  };
  context.addEventListener("statechange", resume);
  return () => context.removeEventListener("statechange", resume);
}
