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

export interface SoundDesk {
  /** For applications that are to hear and play here. */
  readonly env: Readonly<Record<string, string>>;
  /** Plays a WAV file to its end, in the room or through the computer's speakers. */
  play(where: "room" | "speakers", wavFile: string): Promise<void>;
  /** How many recordings go on, in whatever program. */
  listeners(): Promise<number>;
  /** Ends every recording of the microphone, as when it is pulled out and put back in. */
  interruptMicrophone(): Promise<void>;
  stop(): Promise<void>;
}

/**
 * A sound server of its own: pages find a microphone that stands in a room, and the device
 * "Computer", which is what the computer plays. With an echo, the room hears the speakers too.
 */
export async function startSoundDesk({ echo = false } = {}): Promise<SoundDesk> {
  const folder = mkdtempSync(join(tmpdir(), "tovrin-sound-"));
  const socket = join(folder, "native");
  const commands = join(folder, "commands");
  const home = { HOME: folder, XDG_RUNTIME_DIR: folder };
  const listen = (name: string, sink: string) =>
    `module-remap-source source_name=${name} master=${sink}.monitor ` +
    `source_properties=device.description=${name}`;
  // One that may rewind sleeps for two seconds when nobody listens, and a microphone is deaf so long.
  const silentSink = (name: string) => `module-null-sink sink_name=${name} norewinds=1`;
  const modules = [
    `module-native-protocol-unix socket=${socket} auth-anonymous=1`,
    `module-cli-protocol-unix socket=${commands}`,
    silentSink("room"),
    silentSink("speakers"),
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
  await waitFor("the sound server", async () => {
    if (!existsSync(socket)) return false;
    const { stdout } = await run("pactl", ["list", "short", "sources"], asClient);
    if (!stdout.includes("Computer")) return false;
    await run("pactl", ["set-default-source", "Microphone"], asClient);
    await run("pactl", ["set-default-sink", "speakers"], asClient);
    return true;
  });
  const list = async (what: "sources" | "source-outputs") => {
    const { stdout } = await run("pactl", ["list", "short", what], asClient);
    return stdout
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
