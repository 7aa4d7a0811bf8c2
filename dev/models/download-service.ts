/*
 * Serves model files over https from this machine, with a certificate made anew at each start. A
 * request is noted, then answered with a 404 or with the file, whole or from the byte at which an
 * earlier download stopped. The caller can have one answer broken off midway, through a limit that
 * the request handler shares. The environment points to a certificate in a temporary folder, so
 * the service is stopped only after its users.
 */
import { execFileSync } from "node:child_process";
import { createHash, X509Certificate } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import type { ServerResponse } from "node:http";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ModelDownloads } from "../../src/main/models/model-downloads.ts";
import digests from "./served-digests.json" with { type: "json" };
import { readServedFile, SERVED_FILES } from "./served-files.ts";

export type ModelDownloadService = {
  /** For the development shell's environment: where models are, and whom to trust there. */
  env: Record<"TOVRIN_MODEL_DOWNLOADS" | "NODE_EXTRA_CA_CERTS", string>;
  /** By which a browser knows the certificate that nobody has signed. */
  certificateHash: string;
  /**
   * Grows while the service runs, also by unknown paths; the range is empty when none was asked
   * for.
   */
  received: { path: string; range: string }[];
  /** Breaks the connection of the next answer after so many bytes. */
  cutNextAfter: (bytes: number) => void;
  stop: () => Promise<void>;
};

/** Models are downloaded over https only, in development too. */
function makeCertificate(folder: string) {
  const [key, cert] = [join(folder, "key.pem"), join(folder, "certificate.pem")];
  // Clients compare an IP address with the alternative names, so the common name alone wouldn't
  // do.
  const subject = ["-subj", "/CN=127.0.0.1", "-addext", "subjectAltName=IP:127.0.0.1"];
  const kind = ["-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes"];
  execFileSync("openssl", ["req", "-x509", ...kind, ...subject, "-keyout", key, "-out", cert], {
    stdio: "ignore",
  });
  return { certificateFile: cert, key: readFileSync(key), cert: readFileSync(cert) };
}

/** Offers every model at its true size. */
export async function startModelDownloads(): Promise<ModelDownloadService> {
  const folder = mkdtempSync(join(tmpdir(), "tovrin-model-downloads-"));
  const { certificateFile, key, cert } = makeCertificate(folder);
  const received: ModelDownloadService["received"] = [];
  let cutAfterBytes = Number.POSITIVE_INFINITY;

  function send(response: ServerResponse, path: string, range: string): void {
    const sizeBytes = SERVED_FILES.get(path) ?? 0;
    // Only an open range counts; other forms give 0 and so the whole file. Of 1000 bytes,
    // "bytes=600-" gets a 206 with a length of 400 and the range 600-999/1000.
    const offset = Number(/^bytes=(\d+)-$/.exec(range)?.[1] ?? 0);
    const cutHere = cutAfterBytes;
    // Reset at once, so that the limit holds for one answer and the next try gets through.
    cutAfterBytes = Number.POSITIVE_INFINITY;
    response.writeHead(offset > 0 ? 206 : 200, {
      "content-length": sizeBytes - offset,
      ...(offset > 0 ? { "content-range": `bytes ${offset}-${sizeBytes - 1}/${sizeBytes}` } : {}),
    });
    let sentBytes = 0;
    readServedFile(path, offset)
      .on("data", ({ byteLength }: Buffer) => {
        sentBytes += byteLength;
        // This listener runs before the pipe's, so the chunk that crosses the limit isn't passed
        // on: with a limit of 100 and chunks of 60, the second one breaks the connection.
        if (sentBytes > cutHere) response.destroy();
      })
      .pipe(response);
  }

  const server = createServer({ key, cert }, ({ url = "", headers }, response) => {
    const path = url.slice(1);
    const { range = "" } = headers;
    received.push({ path, range });
    if (SERVED_FILES.has(path)) send(response, path, range);
    else response.writeHead(404).end();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  const downloads: ModelDownloads = { baseUrl: `https://127.0.0.1:${port}`, sha256: digests };
  const publicKey = new X509Certificate(cert).publicKey.export({ type: "spki", format: "der" });

  return {
    env: {
      TOVRIN_MODEL_DOWNLOADS: JSON.stringify(downloads),
      NODE_EXTRA_CA_CERTS: certificateFile,
    },
    certificateHash: createHash("sha256").update(publicKey).digest("base64"),
    received,
    cutNextAfter(bytes) {
      cutAfterBytes = bytes;
    },
    async stop() {
      // Closing waits for open connections, and a download under way would hold it up.
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
