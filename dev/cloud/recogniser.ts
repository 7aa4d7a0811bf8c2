import { spawn } from "node:child_process";

export type Recogniser = {
  write: (audio: Uint8Array) => void;
  /** The words of everything written, once there is no more. */
  finish: () => Promise<string>;
  cancel: () => void;
};

const MODEL_RATE_HZ = 16000;

// Decodes while the audio still arrives, so that the words are ready about 50 ms after its end: the
// second search over the whole utterance, which would take 200 ms more, is off.
// A microphone that has just opened gives a third of a second of faint noise. Taken for speech, it
// would set the level for what follows, and not a word would be understood.
export const LISTEN =
  "pocketsphinx_continuous -infile /dev/stdin -logfn /dev/null -fwdflat no -vad_startspeech 30 -vad_prespeech 40";

/** `pcmRateHz` is the rate of raw PCM16, or null for a file whose format speaks for itself. */
export function startRecogniser(
  pcmRateHz: number | null,
  onPhrase: (textSoFar: string) => void = () => {},
): Recogniser {
  // Node's own pipes are sockets, which cannot be opened as /dev/stdin: the shell makes a real one.
  const listener = spawn("sh", ["-c", `${converterFor(pcmRateHz)} | ${LISTEN}`], {
    stdio: ["pipe", "pipe", "ignore"],
  });
  // A process that ends early closes its pipe under us; its exit tells the story.
  listener.stdin.on("error", () => {});

  let words = "";
  listener.stdout.setEncoding("utf8");
  listener.stdout.on("data", (text: string) => {
    words += text;
    onPhrase(tidySpaces(words));
  });
  const ended = new Promise<string>((resolve, reject) => {
    listener.on("error", reject);
    listener.on("close", (exitCode) => {
      if (exitCode === 0) resolve(tidySpaces(words));
      else reject(new Error("Install pocketsphinx, pocketsphinx-en-us and ffmpeg."));
    });
  });
  ended.catch(() => {});

  return {
    write: (audio) => void listener.stdin.write(audio),
    finish: () => {
      listener.stdin.end();
      return ended;
    },
    cancel: () => void listener.stdin.destroy(),
  };
}

function converterFor(pcmRateHz: number | null): string {
  if (pcmRateHz === MODEL_RATE_HZ) return "cat";
  const source = pcmRateHz ? `-f s16le -ar ${pcmRateHz} -ac 1` : "";
  // The browser makes speech as loud as samples can hold. Opus goes a little beyond, and what is cut
  // off there is not understood.
  return `ffmpeg -loglevel quiet ${source} -i - -af volume=0.25 -f s16le -ar ${MODEL_RATE_HZ} -ac 1 -`;
}

const tidySpaces = (text: string) => text.replace(/\s+/g, " ").trim();
