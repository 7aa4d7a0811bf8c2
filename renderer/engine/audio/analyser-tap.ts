const ANALYSER_NOT_AVAILABLE = "Audio graph is not available.";

/** Loudness of a live stream, heard by nobody: nothing is connected to the graph's output. */
export interface AnalyserTap {
  /** A hidden page may find its graph suspended, and a suspended graph reads as silence. */
  resume(): void;
  readRms(): number;
  release(): void;
}

export function findAnalyserObstacle(stream: MediaStream | null | undefined): string {
  if (!stream) return "No media stream available.";
  return typeof AudioContext === "function" ? "" : ANALYSER_NOT_AVAILABLE;
}

export function computeFrameRms(samples: ArrayLike<number> | null | undefined): number {
  if (!samples?.length) return 0;
  let sum = 0;
  for (let i = 0; i < samples.length; i += 1) {
    const sample = Number(samples[i]) || 0;
    sum += sample * sample;
  }
  return Math.sqrt(sum / samples.length);
}

let sharedGraph: AudioContext | null = null;
let tapCount = 0;

/** Each graph keeps a thread busy: all taps share one. */
function takeGraph(): AudioContext {
  sharedGraph ??= new AudioContext();
  tapCount += 1;
  return sharedGraph;
}

function giveGraphBack(): void {
  tapCount -= 1;
  if (tapCount > 0) return;
  const graph = sharedGraph;
  sharedGraph = null;
  if (graph && graph.state !== "closed") void graph.close().catch(() => {});
}

export function openAnalyserTap(
  stream: MediaStream,
  options: { fftSize: number; smoothingTimeConstant: number },
): AnalyserTap {
  const context = takeGraph();
  try {
    const analyser = new AnalyserNode(context, options);
    const source = context.createMediaStreamSource(stream);
    source.connect(analyser);
    const samples = new Float32Array(analyser.fftSize);
    return {
      resume() {
        if (context.state === "suspended") context.resume().catch(() => {});
      },
      readRms() {
        analyser.getFloatTimeDomainData(samples);
        return computeFrameRms(samples);
      },
      release() {
        source.disconnect();
        analyser.disconnect();
        giveGraphBack();
      },
    };
  } catch (error) {
    giveGraphBack();
    throw error;
  }
}
