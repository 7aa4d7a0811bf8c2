import { bridge } from "../../src/shared/ipc/page-bridge.ts";

document.getElementById("root")?.append(document.createElement("div"));
bridge().registerRendererHealth("overlay");
