import {
  CLOUD_PATHS,
  type CloudFetchBody,
  type CloudFetchRequest,
  type ProxiedCloudResponse,
} from "../../shared/cloud/protocol.ts";
import { combineUrl } from "../../shared/cloud/service-address.ts";
import { resolveCloudAuthHeaders } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { whenPageLeaves } from "../surfaces/page-departure.ts";
import { electronNetFetch } from "./cloud-fetch.ts";
import { registerOpusEncoders } from "./opus-encoders.ts";

const REPORT_TIMEOUT_MS = 10_000;
const AUTH_WAIT = { maxWaitMs: 3_000, minRemainingMs: 30_000 };
/** A page may describe its request, but not say who sends it. */
const HEADERS_OF_THE_CONTROLLER = ["authorization", "cookie", "host", "content-length"];

/** Sends the engine's audio uploads and latency reports, with the account's token. */
export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  const uploads = new Map<string, AbortController>();

  registry.handle("ai-audio-run", async ({ sender: page }, request) => {
    const address = combineUrl(ctx.getRuntimePolicy().cloud.baseUrl, CLOUD_PATHS.audio);
    // The token goes along, so no page may choose where to.
    if (!URL.canParse(request.url) || new URL(request.url).href !== new URL(address).href) {
      return failed(new Error("The address is not the cloud's audio endpoint."));
    }
    const upload = new AbortController();
    const requestId = request.requestId ?? "";
    if (requestId) uploads.set(requestId, upload);
    const stopWatching = whenPageLeaves(page, () => upload.abort());
    try {
      await ctx.ensureFreshCloudAuth(AUTH_WAIT);
      return await send(ctx, address, request, upload.signal);
    } finally {
      stopWatching();
      if (uploads.get(requestId) === upload) uploads.delete(requestId);
    }
  });

  registry.handle("cloud-audio-cancel", (_sender, requestId) => {
    const upload = uploads.get(requestId);
    upload?.abort();
    return { success: upload !== undefined };
  });

  registerOpusEncoders(registry);

  registry.handle("voice-latency-report", (_sender, request) => {
    const { cloud } = ctx.getRuntimePolicy();
    const address = combineUrl(cloud.baseUrl, cloud.endpoints.voiceLatency);
    return send(ctx, address, request, AbortSignal.timeout(REPORT_TIMEOUT_MS));
  });
}

async function send(
  ctx: IpcHandlerContext,
  address: string,
  request: CloudFetchRequest,
  signal: AbortSignal,
): Promise<ProxiedCloudResponse> {
  const startedAtMs = Date.now();
  try {
    signal.throwIfAborted();
    const headers = new Headers(request.headers);
    for (const name of HEADERS_OF_THE_CONTROLLER) headers.delete(name);
    for (const [name, value] of Object.entries(resolveCloudAuthHeaders(ctx))) {
      headers.set(name, value);
    }
    const body = readBody(request.body ?? null, headers);
    const response = await electronNetFetch(address, { method: "POST", headers, body, signal });
    const text = await response.text();
    const sent = {
      name: "desktop_cloud_proxy",
      startedAt: new Date(startedAtMs).toISOString(),
      completedAt: new Date().toISOString(),
      durationMs: Date.now() - startedAtMs,
    };
    return {
      status: response.status,
      headers: Object.fromEntries(response.headers),
      body: text,
      traceDetails: [sent],
      transportError: null,
    };
  } catch (error) {
    return failed(error);
  }
}

function readBody(body: CloudFetchBody | null, headers: Headers): BodyInit | null {
  if (!body) return null;
  if (body.kind === "text") return body.value;
  if (body.kind === "binary") {
    if (body.mimeType) headers.set("content-type", body.mimeType);
    return new Uint8Array(body.bytes);
  }
  // Only the form itself knows the boundary between its fields.
  headers.delete("content-type");
  const form = new FormData();
  for (const entry of body.entries) {
    if (entry.kind === "text") {
      form.append(entry.name, entry.value);
    } else {
      const file = new Blob([new Uint8Array(entry.bytes)], { type: entry.mimeType });
      form.append(entry.name, file, entry.fileName);
    }
  }
  return form;
}

function failed(error: unknown): ProxiedCloudResponse {
  const { name, message } = error instanceof Error ? error : new Error(String(error));
  const code = (error as { code?: unknown } | null)?.code;
  const transportError = { name, message, code: typeof code === "string" ? code : "" };
  return { status: 0, headers: {}, body: "", traceDetails: [], transportError };
}
