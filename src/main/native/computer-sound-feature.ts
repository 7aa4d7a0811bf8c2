import { app } from "electron";

const SWITCH = "enable-features";
const FEATURE = "PulseaudioLoopbackForScreenShare";

/** On Linux, Chromium gives a meeting what the computer plays only with this; call before "ready". */
export function enableComputerSound(): void {
  if (process.platform !== "linux") return;
  // The switch holds one list: to append it alone would drop what the user or the shell has in it.
  const others = app.commandLine.getSwitchValue(SWITCH);
  app.commandLine.appendSwitch(SWITCH, others ? `${others},${FEATURE}` : FEATURE);
}
