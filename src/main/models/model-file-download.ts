import fs from "node:fs";
import { pipeline } from "node:stream/promises";
import { electronNetFetch } from "../cloud/cloud-fetch.ts";
import { MODEL_FILE_BUFFER_BYTES, sizeOnDisk } from "./model-file-check.ts";
import { ModelInstallError } from "./model-install-error.ts";
import { isHttps, type ModelFileDescriptor } from "./model-manifest.ts";

const IDLE_TIMEOUT_MS = 60_000;
const MAX_REDIRECTS = 5;
const REDIRECT_STATUSES: readonly number[] = [301, 302, 303, 307, 308];
const RANGE_NOT_SATISFIABLE = 416;

type FileRequest = {
  file: ModelFileDescriptor;
  partFile: string;
  /** Told how many of the file's bytes are there. */
  onBytes: (count: number) => void;
  signal: AbortSignal;
  /** The service has said something. */
  keepAlive: () => void;
};

const failure = (message: string) => new ModelInstallError(message, "downloading");

/** Downloads a file into `partFile`, from where an earlier try broke off. */
export async function requestFile(
  file: ModelFileDescriptor,
  partFile: string,
  onBytes: (count: number) => void,
): Promise<void> {
  const controller = new AbortController();
  const { signal } = controller;
  const giveUp = () => controller.abort(failure("Request timed out."));
  const timer = setTimeout(giveUp, IDLE_TIMEOUT_MS).unref();
  const keepAlive = () => void timer.refresh();
  try {
    await download({ file, partFile, onBytes, signal, keepAlive });
  } catch (error) {
    throw signal.aborted ? signal.reason : error;
  } finally {
    clearTimeout(timer);
    // Answers that were not read to their end hold a connection.
    controller.abort();
  }
}

async function download(request: FileRequest): Promise<void> {
  const { file, partFile } = request;
  let address = file.url;
  let redirects = 0;
  while (true) {
    const offset = Math.min(sizeOnDisk(partFile), file.sizeBytes);
    const response = await fetchFrom(address, offset, redirects, request);
    if (REDIRECT_STATUSES.includes(response.status)) {
      address = resolveRedirect(response.headers.get("location"), address);
      redirects += 1;
    } else if (offset > 0 && startsElsewhere(offset, response)) {
      // The service can't go on in the middle, or has another file by now.
      fs.rmSync(partFile, { force: true });
      address = file.url;
      redirects = 0;
    } else {
      return writeBody(response, offset, request);
    }
  }
}

async function fetchFrom(
  address: string,
  offset: number,
  redirects: number,
  { signal, keepAlive }: FileRequest,
): Promise<Response> {
  checkAddress(address, redirects);
  // The length of a compressed answer would not be that of the file.
  const headers = new Headers({ "accept-encoding": "identity" });
  if (offset > 0) headers.set("range", `bytes=${offset}-`);
  const response = await electronNetFetch(address, {
    redirect: "manual",
    headers,
    signal,
    onRedirect(nextAddress, count) {
      keepAlive();
      checkAddress(nextAddress, redirects + count);
    },
  });
  keepAlive();
  return response;
}

function checkAddress(address: string, redirects: number): void {
  if (redirects > MAX_REDIRECTS) throw failure("Too many redirects.");
  if (!URL.canParse(address)) throw failure("Invalid download URL.");
  if (!isHttps(address)) throw failure("Insecure redirect rejected.");
}

function resolveRedirect(location: string | null, address: string): string {
  if (!location) throw failure("Redirect missing Location.");
  if (!URL.canParse(location, address)) throw failure("Invalid redirect URL.");
  return new URL(location, address).href;
}

/** A service that is only out of order says nothing about the file. */
function startsElsewhere(offset: number, { ok, status, headers }: Response): boolean {
  const start = /^bytes (\d+)-/i.exec(headers.get("content-range") ?? "")?.[1];
  const continues = status === 206 && start !== undefined && Number(start) === offset;
  return (ok || status === RANGE_NOT_SATISFIABLE) && !continues;
}

async function writeBody(
  { status, headers, body }: Response,
  offset: number,
  { file, partFile, onBytes, keepAlive }: FileRequest,
): Promise<void> {
  if (status !== 200 && status !== 206) throw failure(`HTTP ${status}.`);
  const length = headers.get("content-length");
  if (length === null || Number(length) !== file.sizeBytes - offset) {
    throw failure("Response byte count mismatch.");
  }
  if (!body) throw failure("Download response had no body.");

  let count = offset;
  onBytes(count);
  async function* counted(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      keepAlive();
      count += chunk.byteLength;
      if (count > file.sizeBytes) throw failure("Response exceeded expected size.");
      onBytes(count);
      yield chunk;
    }
  }
  const writer = fs.createWriteStream(partFile, {
    flags: offset > 0 ? "a" : "w",
    highWaterMark: MODEL_FILE_BUFFER_BYTES,
  });
  const closed = new Promise<void>((resolve) => writer.once("close", resolve));
  try {
    await pipeline(body as unknown as AsyncIterable<Uint8Array>, counted, writer);
  } finally {
    // A failed pipeline does not wait for what is still on its way to the disk.
    await closed;
    if (count > file.sizeBytes) fs.rmSync(partFile, { force: true });
  }
  if (count !== file.sizeBytes) {
    throw new ModelInstallError("Download stream closed before finishing.", "closing");
  }
}
