/*
 * Serves the sample film and its captions through one GET handler per entry of FILES, reading the
 * file afresh at each request and sending the whole of it or one byte range.
 */
import { readFileSync } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join } from "node:path";
import { WEB_CONTENT_PATHS } from "../../src/shared/cloud/web-content-paths.ts";

const FILES = [
  [WEB_CONTENT_PATHS.film, "tovrin-demo.mp4", "video/mp4"],
  [WEB_CONTENT_PATHS.captions, "tovrin-demo-en.vtt", "text/vtt"],
] as const;

/** A recorded sample dictation in place of the product's film. Players jump by asking for a range. */
export const filmRoutes = Object.fromEntries(
  FILES.map(([path, name, type]) => [
    `GET ${path}`,
    ({ request, response }: { request: IncomingMessage; response: ServerResponse }): void => {
      const file = readFileSync(join(import.meta.dirname, "film", name));
      // For a file of 1000 bytes, "bytes=100-199" sends 100 bytes and "bytes=900-" runs to byte
      // 999. A header of another form, such as "bytes=-500", gets the whole file with 200.
      const [, start, end] = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? "") ?? [];
      const last = end ? Math.min(Number(end), file.length - 1) : file.length - 1;
      const part = file.subarray(Number(start ?? 0), last + 1);
      // start is a string, so "0" counts as given and is answered with 206.
      response.writeHead(start ? 206 : 200, {
        "content-type": type,
        "content-length": part.length,
        "accept-ranges": "bytes",
        "access-control-allow-origin": "*",
        ...(start && { "content-range": `bytes ${start}-${last}/${file.length}` }),
      });
      response.end(part);
    },
  ]),
);
