import { bridge } from "../ipc/page-bridge.ts";

/** Linux tells nobody which window is in front: there is none to name, to read from or to picture. */
export const canSeeFrontWindow = (): boolean => bridge()?.platform !== "linux";
