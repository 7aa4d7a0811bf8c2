import type { WebContents } from "electron";
import type { RendererHealthSnapshot } from "../../shared/ipc/contract.ts";
import type { RendererSurface } from "../../shared/ipc/surface-pages.ts";

const DEFAULT_TIMEOUT_MS = 5000;

export interface RendererHealthResult {
  ok: boolean;
  reason: "" | "unhealthy-response" | "timeout" | "missing-window";
  surface?: string;
  readyState?: string;
  rootChildren?: number;
  error?: string;
}

interface HealthProbeOptions<Target> {
  findLivePage: (target: Target) => { page: WebContents; surface: RendererSurface } | null;
  send: (page: WebContents, check: { requestId: string; label: string }) => boolean;
}

const text = (value: unknown): string => (typeof value === "string" ? value : "");

function resultOf(answer: Partial<RendererHealthSnapshot>): RendererHealthResult {
  const ok = answer.ok === true;
  return {
    ok,
    reason: ok ? "" : "unhealthy-response",
    surface: text(answer.surface),
    readyState: text(answer.readyState),
    rootChildren: Number(answer.rootChildren) || 0,
    error: text(answer.error),
  };
}

/** Asks pages whether they are alive, and matches their answers to the questions. */
export function createHealthProbe<Target>({ findLivePage, send }: HealthProbeOptions<Target>) {
  const waiting = new Map<
    string,
    { page: WebContents; settle: (result: RendererHealthResult) => void }
  >();
  let sequence = 0;

  function request(
    target: Target,
    label: string,
    timeoutMs = DEFAULT_TIMEOUT_MS,
  ): Promise<RendererHealthResult> {
    const found = findLivePage(target);
    if (!found) return Promise.resolve({ ok: false, reason: "missing-window" });
    sequence += 1;
    const requestId = `${found.surface}:${Date.now()}:${sequence}`;
    return new Promise((resolve) => {
      const settle = (result: RendererHealthResult) => {
        clearTimeout(timer);
        waiting.delete(requestId);
        resolve(result);
      };
      const giveUp = () => settle({ ok: false, reason: "timeout" });
      const timer = setTimeout(giveUp, timeoutMs).unref();
      waiting.set(requestId, { page: found.page, settle });
      send(found.page, { requestId, label });
    });
  }

  function receive(sender: WebContents, answer: Partial<RendererHealthSnapshot>): void {
    const question = waiting.get(text(answer.requestId));
    if (question && (question.page === sender || question.page.id === sender.id)) {
      question.settle(resultOf(answer));
    }
  }

  return { request, receive };
}
