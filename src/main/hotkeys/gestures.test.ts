import { expect, it } from "vitest";
import {
  DOUBLE_TAP_LATCH_MS,
  type GestureEvent,
  type GestureSignal,
  type GestureState,
  moveGesture,
  type SpokenRecording,
} from "./gestures.ts";

// Walks to every state that a hand, a mouse and an engine can bring about, whatever they do.

const TAP_MS = 100;
const SPOKEN_MS = 3000;

type Scene = {
  gesture: GestureState;
  isChordDown: boolean;
  recording: SpokenRecording | null;
  /** Where no question can be asked, its latch key changes nothing. */
  refusesCopilot: boolean;
  atMs: number;
};

function hear(scene: Scene, { gesture, phase }: GestureSignal): SpokenRecording | null {
  const { recording, refusesCopilot } = scene;
  if (phase === "up") return recording?.isLatched ? recording : null;
  if (gesture.startsWith("stop-latched-")) return null;
  if (gesture === "hold-dictation") {
    return recording ? null : { mode: "dictation", isLatched: false };
  }
  if (gesture === "latch-dictation") return { mode: "dictation", isLatched: true };
  return refusesCopilot ? recording : { mode: "copilot", isLatched: true };
}

function happen(scene: Scene, event: GestureEvent): Scene {
  const { next: gesture, send } = moveGesture(scene.gesture, event);
  const moved = { ...scene, gesture };
  return send ? tell({ ...moved, recording: hear(scene, send) }) : moved;
}

const tell = (scene: Scene): Scene => happen(scene, { type: "told", recording: scene.recording });

function wait(scene: Scene, durationMs: number): Scene {
  const later = { ...scene, atMs: scene.atMs + durationMs };
  const isTapOver = scene.gesture.name === "tapped" && durationMs > DOUBLE_TAP_LATCH_MS;
  return isTapOver ? happen(later, { type: "tapOver" }) : later;
}

const press = (scene: Scene): Scene =>
  happen({ ...scene, isChordDown: true }, { type: "press", atMs: scene.atMs });

const letGo = (scene: Scene, afterMs: number): Scene => {
  const later = wait(scene, afterMs);
  return happen({ ...later, isChordDown: false }, { type: "release", atMs: later.atMs });
};

function listMoves(scene: Scene): Scene[] {
  const { atMs, isChordDown, recording } = scene;
  const byHand = isChordDown
    ? [
        letGo(scene, TAP_MS),
        letGo(scene, SPOKEN_MS),
        happen(scene, { type: "latchKey", mode: "dictation", atMs }),
        happen(scene, { type: "latchKey", mode: "copilot", atMs }),
      ]
    : [press(wait(scene, TAP_MS)), press(wait(scene, SPOKEN_MS))];
  const byMouse = recording
    ? [null, { ...recording, mode: "copilot" } as const]
    : [true, false].map((isLatched) => ({ mode: "dictation", isLatched }) as const);
  return [...byHand, ...byMouse.map((now) => tell({ ...scene, recording: now }))];
}

/** Two scenes that differ in their time of day only are the same. */
function describe({ atMs, ...scene }: Scene): string {
  return JSON.stringify(scene, (key, value) =>
    key.endsWith("AtMs") && value !== null ? Math.min(atMs - value, SPOKEN_MS) : value,
  );
}

const START: Scene = {
  gesture: { name: "idle" },
  isChordDown: false,
  recording: null,
  refusesCopilot: false,
  atMs: 0,
};

function walk(refusesCopilot: boolean): Map<string, Scene> {
  const start = { ...START, refusesCopilot };
  const known = new Map([[describe(start), start]]);
  for (const scene of known.values()) {
    for (const next of listMoves(scene)) {
      if (!known.has(describe(next))) known.set(describe(next), next);
    }
  }
  return known;
}

const DICTATION = { mode: "dictation" };

it.each([false, true])(
  "hears whoever presses to speak, and lets go of whoever has spoken (no questions: %s)",
  (refusesCopilot) => {
    for (const [description, scene] of walk(refusesCopilot)) {
      const isTapped = scene.gesture.name === "tapped";
      if (!scene.isChordDown && (isTapped || !scene.recording)) {
        const speaking = press(wait(scene, TAP_MS));
        expect(speaking.recording, description).toMatchObject(DICTATION);
        // A double tap is hands-free, also for whoever speaks before they let go.
        const { recording } = letGo(speaking, SPOKEN_MS);
        expect(recording !== null, description).toBe(isTapped);
      }
      const atRest = wait(scene.isChordDown ? letGo(scene, SPOKEN_MS) : scene, SPOKEN_MS);
      const pressed = press(atRest);
      if (!atRest.recording) expect(pressed.recording, description).toMatchObject(DICTATION);
      for (const heldMs of [TAP_MS, SPOKEN_MS]) {
        const { recording } = wait(letGo(pressed, heldMs), SPOKEN_MS);
        expect(recording, `${description} after ${heldMs} ms`).toBeNull();
      }
    }
  },
);

it("takes what is spoken for the task of the latch key, and ends that task with the same key", () => {
  // With a key too many, which is up again, the chord alone has begun nothing.
  const pressedWithAnother = { ...START, isChordDown: true };
  for (const scene of [...walk(false).values(), pressedWithAnother]) {
    // This press has ended a recording already.
    if (!scene.isChordDown || scene.gesture.name === "stopSent") continue;
    for (const mode of ["dictation", "copilot"] as const) {
      const { recording } = happen(scene, { type: "latchKey", mode, atMs: scene.atMs });
      const isEnd = scene.gesture.name === "stopArmed" && scene.recording?.mode === mode;
      const expected = isEnd ? undefined : mode;
      expect(recording?.mode, `${describe(scene)} with the key for ${mode}`).toBe(expected);
    }
  }
});
