import "../ui/theme.css";
import "./overlay.css";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import { startPageCrashReporting } from "../ui/page-crash-reporting.ts";
import { createOverlayPage } from "./overlay-page.ts";
import { OverlayRoot } from "./overlay-root.tsx";

startPageCrashReporting("overlay");

const container = document.getElementById("root");
if (!container) throw new Error("Missing renderer root node.");

const page = createOverlayPage();
flushSync(() => createRoot(container).render(<OverlayRoot page={page} />));
bridge().registerRendererHealth("overlay");

const pill = container.querySelector<HTMLElement>(".overlay-root");
if (pill) addEventListener("pagehide", page.connect(pill), { once: true });
