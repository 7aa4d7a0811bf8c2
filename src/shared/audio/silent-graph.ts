const WITHOUT_OUTPUT: AudioContextOptions & { sinkId: object } = { sinkId: { type: "none" } };

/** An audio graph that nobody hears, and that needs no sound card: it only listens. */
export function createSilentGraph(options: AudioContextOptions = {}): AudioContext {
  return new AudioContext({ ...WITHOUT_OUTPUT, ...options });
}
