import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { createConnection } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { waitFor } from "./start-shell.ts";

const run = promisify(execFile);

const ECHO_LATENCY_MS = 40;

type Output = "speakers" | "earbuds";

export interface SoundDesk {
  /** For applications that are to hear and play here. */
  readonly env: Readonly<Record<string, string>>;
  /** Plays a WAV file to its end, in the room or through the computer's speakers. */
  play(where: "room" | "speakers", wavFile: string): Promise<void>;
  /** Makes this the computer's default output. */
  playThrough(output: Output): Promise<void>;
  /** In percent. */
  volume(output: Output): Promise<number>;
  setVolume(output: Output, percent: number): Promise<void>;
  /** How many recordings go on, in whatever program. */
  listeners(): Promise<number>;
  /** Ends every recording of the microphone, as when it is pulled out and put back in. */
  interruptMicrophone(): Promise<void>;
  stop(): Promise<void>;
}

/**
 * A sound server of its own: pages find a microphone that stands in a room, and the device
 * "Computer", which is what the computer plays. With an echo, the room hears the speakers too. A slow
 * microphone gives its first sound up to two seconds after it was opened, as over Bluetooth.
 */
export async function startSoundDesk({ echo = false, slow = false } = {}): Promise<SoundDesk> {
  const folder = mkdtempSync(join(tmpdir(), "tovrin-sound-"));
  const socket = join(folder, "native");
  const commands = join(folder, "commands");
  const home = { HOME: folder, XDG_RUNTIME_DIR: folder };
  const listen = (name: string, sink: string) =>
    `module-remap-source source_name=${name} master=${sink}.monitor ` +
    `source_properties=device.description=${name}`;
  // One that may rewind sleeps for two seconds when nobody listens, and a microphone is deaf so long.
  const silentSink = (name: string, mayRewind = false) =>
    `module-null-sink sink_name=${name} norewinds=${mayRewind ? 0 : 1}`;
  const modules = [
    `module-native-protocol-unix socket=${socket} auth-anonymous=1`,
    `module-cli-protocol-unix socket=${commands}`,
    silentSink("room", slow),
    silentSink("speakers"),
    silentSink("earbuds"),
    listen("Microphone", "room"),
    listen("Computer", "speakers"),
    ...(echo
      ? [`module-loopback source=speakers.monitor sink=room latency_msec=${ECHO_LATENCY_MS}`]
      : []),
  ];
  const server = spawn(
    "pulseaudio",
    ["-n", "--daemonize=no", "--exit-idle-time=-1", ...modules.flatMap((module) => ["-L", module])],
    { env: { ...process.env, ...home }, stdio: "ignore" },
  );
  const ended = new Promise((resolve) => server.once("exit", resolve));
  const env = { PULSE_SERVER: `unix:${socket}`, SHELL_REAL_SOUND: "1" };
  const asClient = { env: { ...process.env, ...home, ...env } };
  const pactl = async (...args: string[]) => (await run("pactl", args, asClient)).stdout;
  await waitFor("the sound server", async () => {
    if (!existsSync(socket)) return false;
    if (!(await pactl("list", "short", "sources")).includes("Computer")) return false;
    await pactl("set-default-source", "Microphone");
    await pactl("set-default-sink", "speakers");
    return true;
  });
  const list = async (what: "sources" | "source-outputs") => {
    return (await pactl("list", "short", what))
      .split("\n")
      .filter(Boolean)
      .map((line) => line.split("\t"));
  };
  // The desk's own parts listen too.
  const ownListeners = (await list("source-outputs")).length;
  return {
    env,
    async interruptMicrophone() {
      const microphone = (await list("sources")).find(([, name]) => name === "Microphone")?.[0];
      const recordings = (await list("source-outputs")).filter(([, id]) => id === microphone);
      const connection = createConnection(commands);
      connection.end(recordings.map(([id]) => `kill-source-output ${id}\n`).join(""));
      await once(connection.resume(), "close");
    },
    async playThrough(output) {
      await pactl("set-default-sink", output);
    },
    volume: async (output) => Number((await pactl("get-sink-volume", output)).match(/(\d+)%/)?.[1]),
    async setVolume(output, percent) {
      await pactl("set-sink-volume", output, `${percent}%`);
    },
    listeners: async () => (await list("source-outputs")).length - ownListeners,
    play: async (where, wavFile) => {
      await run("paplay", [`--device=${where}`, wavFile], asClient);
    },
    async stop() {
      server.kill();
      await ended;
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
