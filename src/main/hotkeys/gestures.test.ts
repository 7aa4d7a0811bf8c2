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

function walk(refusesCopilot: boolean): Map<string, Scene> {
  const start: Scene = {
    gesture: { name: "idle" },
    isChordDown: false,
    recording: null,
    refusesCopilot,
    atMs: 0,
  };
  const known = new Map([[describe(start), start]]);
  for (const scene of known.values()) {
    for (const next of listMoves(scene)) {
      if (!known.has(describe(next))) known.set(describe(next), next);
    }
  }
  return known;
}

it.each([false, true])(
  "hears whoever presses to speak, and lets go of whoever has spoken (no questions: %s)",
  (refusesCopilot) => {
    for (const [description, scene] of walk(refusesCopilot)) {
      // Many let go too early at first, press again at once and speak.
      const isSlip = scene.gesture.name === "tapped";
      if (!scene.isChordDown && (isSlip || !scene.recording)) {
        const speaking = press(wait(scene, TAP_MS));
        expect(speaking.recording, description).not.toBeNull();
        expect(letGo(speaking, SPOKEN_MS).recording, description).toBeNull();
      }
      const atRest = wait(scene.isChordDown ? letGo(scene, SPOKEN_MS) : scene, SPOKEN_MS);
      const pressed = press(atRest);
      if (!atRest.recording) expect(pressed.recording, description).not.toBeNull();
      for (const heldMs of [TAP_MS, SPOKEN_MS]) {
        const { recording } = wait(letGo(pressed, heldMs), SPOKEN_MS);
        expect(recording, `${description} after ${heldMs} ms`).toBeNull();
      }
    }
  },
);
