import { startVoiceEngine } from "./boot.ts";

startVoiceEngine().catch((error: unknown) => {
  const reason = error instanceof Error ? error.stack || error.message : String(error);
  console.error("Voice engine failed to start:", reason);
});
