export const WORKLET_PROCESSOR_NAME = "tovrin-pcm-stream-processor";

/**
 * Text, because a worklet is loaded from an address of its own: an in-memory one works the same
 * from a packaged file page and from the development server.
 */
export const REALTIME_PCM_WORKLET_SOURCE = `
class TovrinPcmStreamProcessor extends AudioWorkletProcessor {
  constructor(options) {
    super();
    const { targetSampleRate = 16000, chunkDurationMs = 100 } = options?.processorOptions ?? {};
    this.targetSampleRate = targetSampleRate;
    this.chunkDurationMs = chunkDurationMs;
    this.samplesPerChunk = Math.max(1, Math.round((targetSampleRate * chunkDurationMs) / 1000));
    this.stopped = false;
    this.hearing = false;
    this.takeFreshBuffer();
    this.port.onmessage = ({ data }) => {
      if (data?.type === "stop") this.flush();
    };
  }

  takeFreshBuffer() {
    this.outputBuffer = new Int16Array(this.samplesPerChunk);
    this.outputIndex = 0;
  }

  flush() {
    if (this.outputIndex > 0) this.postChunk(this.outputBuffer.slice(0, this.outputIndex));
    this.stopped = true;
    this.port.postMessage({ type: "flushed" });
  }

  postChunk(samples) {
    this.port.postMessage({ type: "chunk", audio: samples.buffer }, [samples.buffer]);
    this.takeFreshBuffer();
  }

  appendSample(value) {
    const clamped = Math.max(-1, Math.min(1, value));
    this.outputBuffer[this.outputIndex] = clamped * (clamped < 0 ? 32768 : 32767);
    this.outputIndex += 1;
    if (this.outputIndex === this.samplesPerChunk) this.postChunk(this.outputBuffer);
  }

  appendDownsampled(channels) {
    const frameCount = channels[0].length;
    const ratio = sampleRate / this.targetSampleRate;
    const outputCount = Math.max(1, Math.round(frameCount / ratio));
    let start = 0;
    for (let k = 0; k < outputCount; k += 1) {
      const end = Math.round((k + 1) * ratio);
      const stop = Math.min(end, frameCount);
      let sum = 0;
      for (const channel of channels) {
        for (let i = start; i < stop; i += 1) sum += channel[i] || 0;
      }
      this.appendSample(stop > start ? sum / ((stop - start) * channels.length) : 0);
      start = end;
    }
  }

  process(inputs) {
    if (this.stopped) return false;
    const channels = inputs[0];
    if (channels?.[0]?.length) {
      if (!this.hearing) this.port.postMessage({ type: "hearing" });
      this.hearing = true;
      this.appendDownsampled(channels);
    }
    return true;
  }
}
registerProcessor(${JSON.stringify(WORKLET_PROCESSOR_NAME)}, TovrinPcmStreamProcessor);
`;
