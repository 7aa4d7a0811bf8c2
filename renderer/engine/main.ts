import { startPageCrashReporting } from "../ui/page-crash-reporting.ts";
import { warmUpAudio } from "./audio/warm-up.ts";
import { startVoiceEngine } from "./boot.ts";

startPageCrashReporting("engine");
startVoiceEngine().then(warmUpAudio, (error: unknown) => {
  const reason = error instanceof Error ? error.stack || error.message : String(error);
  console.error("Voice engine failed to start:", reason);
});
