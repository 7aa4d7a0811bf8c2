import { bridge } from "../../src/shared/ipc/page-bridge.ts";

bridge().registerRendererHealth("engine");
