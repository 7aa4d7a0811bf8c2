/*
 * Starts the development cloud service on ports from the environment, spaces out its streamed
 * pieces, and stops it on a signal before the process exits.
 */
import { DEV_CLOUD_PORT } from "../../src/shared/cloud/protocol.ts";
import { PREFERENCES_FILE } from "./preferences-file.ts";
import { SIGN_IN_PATH, startDevCloud } from "./server.ts";

const WEB_PORT = 3000;

/**
 * With || an empty PORT falls back to the default too; ?? would let it through as 0.
 */
const cloud = await startDevCloud({
  port: Number(process.env.PORT || DEV_CLOUD_PORT),
  webPort: Number(process.env.WEB_PORT || WEB_PORT),
  preferencesFile: PREFERENCES_FILE,
});
cloud.script.pieceDelayMs = 60;
console.log(`Cloud service for development at ${cloud.baseUrl}, sign-in page ${SIGN_IN_PATH}`);

for (const signal of ["SIGINT", "SIGTERM"] as const) {
  process.once(signal, () => void cloud.stop().then(() => process.exit(0)));
}
