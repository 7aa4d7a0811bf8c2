/** The same sequence for the same seed. */
export function createRandom(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (state + 0x9e3779b9) | 0;
    let mixed = Math.imul(state ^ (state >>> 16), 0x21f0aaad);
    mixed = Math.imul(mixed ^ (mixed >>> 15), 0x735a2d97);
    return ((mixed ^ (mixed >>> 15)) >>> 0) % below;
  };
}

export interface Fate {
  /** From 0 up to the given number. */
  random(below: number): number;
  /** Whether something goes wrong that does so once in so many times. */
  fails(once: number): boolean;
  /** Gives an answer now or, mostly, when the script gets round to it. */
  answer<Value>(value: () => Value): Promise<Value>;
}

class Node {
  gain = { value: 1 };
  connect(next: Node) {
    return next;
  }
  disconnect() {}
}

/** What Chromium gives the engine page to hear with: microphones, audio graphs and recorders. */
export function createScriptedMachine({ answer, fails, random }: Fate) {
  const tracks: (EventTarget & { readyState: string })[] = [];
  const graphs: Graph[] = [];
  const worklets: Worklet[] = [];
  const recorders: Recorder[] = [];
  const sounds: string[] = [];

  async function getUserMedia() {
    return answer(() => {
      if (fails(15)) throw new DOMException("Permission denied", "NotAllowedError");
      const track = Object.assign(new EventTarget(), {
        readyState: "live",
        stop: () => {
          track.readyState = "ended";
        },
      });
      tracks.push(track);
      return { getTracks: () => [track], getAudioTracks: () => [track] };
    });
  }

  class Graph extends EventTarget {
    state = random(4) ? "running" : "suspended";
    destination = new Node();
    audioWorklet = { addModule: () => answer(() => {}) };
    readonly sampleRate: number;
    constructor({ sampleRate = 48_000 }: { sampleRate?: number } = {}) {
      super();
      this.sampleRate = sampleRate;
      graphs.push(this);
    }
    createGain = () => new Node();
    createMediaStreamSource = () => new Node();
    #isWanted = false;
    resume = () => {
      this.#isWanted = true;
      return answer(() => {
        if (this.#isWanted && this.state === "suspended") this.state = "running";
      });
    };
    async suspend() {
      this.#isWanted = false;
      if (this.state === "running") this.state = "suspended";
    }
    async close() {
      this.state = "closed";
    }
    /** As the browser does when the output device fails. */
    halt() {
      if (this.state !== "running") return;
      this.state = "suspended";
      this.dispatchEvent(new Event("statechange"));
    }
  }

  class Worklet extends Node {
    readonly graph: Graph;
    isStopped = false;
    isPortOpen = true;
    port = {
      onmessage: (_: { data: object }) => {},
      postMessage: () => {
        this.isStopped = true;
        // A processor whose graph was closed says nothing more.
        if (this.graph.state === "closed") return;
        void answer(() => {
          if (this.graph.state === "closed") return;
          this.speak(random(2000));
          this.port.onmessage({ data: { type: "flushed" } });
        });
      },
      close: () => {
        this.isPortOpen = false;
      },
    };
    constructor(graph: Graph) {
      super();
      this.graph = graph;
      worklets.push(this);
      setTimeout(() => this.port.onmessage({ data: { type: "hearing" } }), random(1500));
    }
    speak(samples: number) {
      this.port.onmessage({ data: { type: "chunk", audio: new ArrayBuffer(2 * samples) } });
    }
  }

  class Analyser extends Node {
    fftSize = 4;
    #isLoud = !fails(8);
    getFloatTimeDomainData = (samples: Float32Array) => samples.fill(this.#isLoud ? 0.3 : 0);
  }

  class Recorder {
    static isTypeSupported = () => true;
    state = "inactive";
    mimeType = "audio/webm";
    ondataavailable = (_: { data: Blob }) => {};
    onerror = (_: Event) => {};
    onstop = () => {};
    constructor() {
      recorders.push(this);
    }
    start() {
      this.state = "recording";
    }
    stop() {
      this.state = "inactive";
      queueMicrotask(() => {
        this.ondataavailable({ data: new Blob(["sound"]) });
        this.onstop();
      });
    }
  }

  class Sound extends EventTarget {
    readonly #name: string;
    constructor(address: string) {
      super();
      this.#name = address.replace(/.*\/|\.wav/g, "");
    }
    load() {}
    pause() {}
    async play() {
      sounds.push(this.#name);
      this.dispatchEvent(new Event("playing"));
      setTimeout(() => this.dispatchEvent(new Event("ended")), 250);
    }
  }

  const mediaDevices = Object.assign(new EventTarget(), { getUserMedia });
  const last = <Item>(items: Item[]) => items.at(-1);
  return {
    globals: {
      navigator: { mediaDevices, onLine: true },
      AudioContext: Graph,
      AudioWorkletNode: Worklet,
      AnalyserNode: Analyser,
      MediaRecorder: Recorder,
      Audio: Sound,
    },
    sounds,
    liveMicrophones: () => tracks.filter(({ readyState }) => readyState === "live").length,
    openPorts: () => worklets.filter(({ isPortOpen }) => isPortOpen).length,
    runningGraphs: () => graphs.filter(({ state }) => state === "running").length,
    capturing: () =>
      worklets.filter(({ graph, isStopped }) => !isStopped && graph.state !== "closed").length +
      recorders.filter(({ state }) => state === "recording").length,
    speak() {
      const worklet = last(worklets);
      if (worklet?.graph.state === "running" && !worklet.isStopped) worklet.speak(1 + random(4000));
    },
    isHearing: () => last(worklets)?.graph.state === "running",
    changeDevices: () => mediaDevices.dispatchEvent(new Event("devicechange")),
    loseOutput() {
      for (const graph of graphs) graph.halt();
    },
    unplug() {
      const track = last(tracks);
      if (track?.readyState !== "live") return;
      track.readyState = "ended";
      track.dispatchEvent(new Event("ended"));
    },
    /** Lets go of all that it has given out. */
    forget() {
      for (const given of [tracks, graphs, worklets, recorders]) given.length = 0;
    },
    breakRecorder() {
      const recorder = last(recorders);
      if (recorder?.state === "recording") recorder.onerror(new Event("error"));
    },
  };
}
