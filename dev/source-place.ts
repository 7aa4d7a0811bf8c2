// Tells which source a place in the built pages comes from, as crash reports name them:
//   node_modules/.bin/node dev/source-place.ts overlay-CID7ltUF.js:1:23456

import { readFileSync } from "node:fs";
import { SourceMap } from "node:module";
import { join } from "node:path";

export const BUILT_SCRIPTS = join(import.meta.dirname, "../out/app/renderer-dist/assets");

/** Lines and columns count from 1. Undefined for what no source stands behind. */
export function findSourcePlace(place: string): string | undefined {
  const [file = "", line, column] = place.split(":");
  const map = new SourceMap(JSON.parse(readFileSync(join(BUILT_SCRIPTS, `${file}.map`), "utf8")));
  const origin = map.findOrigin(Number(line), Number(column));
  if (!("fileName" in origin)) return undefined;
  const source = origin.fileName.replace(/^(\.\.\/)+/, "");
  return `${source}:${origin.lineNumber}:${origin.columnNumber}`;
}

if (import.meta.main) {
  for (const place of process.argv.slice(2)) {
    console.log(place, "→", findSourcePlace(place) ?? "unknown");
  }
}
