import { spawn } from "node:child_process";
import { createInterface } from "node:readline";
import { LISTEN } from "./recogniser.ts";

/** In seconds from the first sample. */
export type TimedWord = { text: string; start: number; end: number; confidence: number };

// A text line comes before the words of each phrase, which look like "nine 1.180 1.480 0.999800",
// "began(2) ..." for a second way to say it, "<s> ..." and "<sil> ..." for silence.
const WORD_LINE = /^(\S+) (\d+\.\d+) (\d+\.\d+) (\d+\.\d+)$/;
const END_OF_PHRASE = "</s>";

/** Recognises one side of a meeting, 16 kHz PCM16, and tells each phrase after its pause. */
export function startTimedRecogniser(onPhrase: (words: TimedWord[]) => void) {
  // Node's own pipes are sockets, which cannot be opened as /dev/stdin: the shell makes a real one.
  const listener = spawn("sh", ["-c", `cat | ${LISTEN} -time yes`], {
    stdio: ["pipe", "pipe", "ignore"],
  });
  // A process that ends early closes its pipe under us; its exit tells the story.
  listener.stdin.on("error", () => {});
  let phrase: TimedWord[] = [];
  createInterface({ input: listener.stdout }).on("line", (line) => {
    const [, word = "", start, end, confidence] = WORD_LINE.exec(line) ?? [];
    if (word === END_OF_PHRASE) {
      if (phrase.length > 0) onPhrase(phrase);
      phrase = [];
    } else if (/^[a-z]/.test(word)) {
      const text = word.replace(/\(\d+\)$/, "");
      phrase.push({ text, start: Number(start), end: Number(end), confidence: Number(confidence) });
    }
  });
  const ended = new Promise<void>((resolve) => {
    listener.on("error", () => resolve());
    listener.stdout.on("close", () => resolve());
  });
  return {
    write: (audio: Uint8Array) => void listener.stdin.write(audio),
    finish: () => {
      listener.stdin.end();
      return ended;
    },
    cancel: () => void listener.stdin.destroy(),
  };
}
