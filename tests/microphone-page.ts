import { chromium, type Page } from "playwright-core";
import { createServer } from "vite";
import type { SoundDesk } from "./harness/sound-desk.ts";

const PATH = "/microphone-page";

/** A page that hears a WAV file, or a sound desk, and imports the sources as they stand. */
export async function openMicrophonePage(
  microphone: string | SoundDesk,
): Promise<{ page: Page; close(): Promise<void> }> {
  const server = await createServer({
    configFile: false,
    appType: "custom",
    logLevel: "error",
    server: { host: "127.0.0.1", port: 0, hmr: false, watch: null },
    optimizeDeps: { noDiscovery: true },
  });
  server.middlewares.use(PATH, (_request, response) => {
    response.setHeader("Content-Type", "text/html");
    response.end("<!doctype html><title>Microphone</title>");
  });
  await server.listen();
  const isFile = typeof microphone === "string";
  const fileFlags = [
    "--use-fake-device-for-media-stream",
    `--use-file-for-fake-audio-capture=${microphone}`,
  ];
  const browser = await chromium.launch({
    executablePath: process.env.CHROMIUM_PATH ?? "/usr/bin/chromium",
    env: { ...process.env, ...(isFile ? {} : microphone.env) },
    args: [
      "--use-fake-ui-for-media-stream",
      ...(isFile ? fileFlags : []),
      "--autoplay-policy=no-user-gesture-required",
    ],
  });
  const page = await browser.newPage();
  await page.goto(new URL(PATH, server.resolvedUrls?.local[0]).href);
  return {
    page,
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
