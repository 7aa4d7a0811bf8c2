import { createHash } from "node:crypto";
import fs from "node:fs";
import path from "node:path";
import { app } from "electron";
import { expect, it, vi } from "vitest";
import { downloadMeetingModel } from "./meeting-model.ts";

const CONTENT = "who said what";
const requests = vi.hoisted(() => [] as string[]);
vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));
vi.mock("../cloud/cloud-fetch.ts", () => ({
  electronNetFetch: async (url: string) => {
    requests.push(url);
    return new Response(CONTENT, { headers: { "content-length": String(CONTENT.length) } });
  },
}));
vi.mock("./model-downloads.ts", () => ({
  getLocalModelManifest: (modelId: string) => ({
    modelId,
    version: "v1",
    files: [
      {
        relativePath: "encoder.onnx",
        sizeBytes: CONTENT.length,
        sha256: createHash("sha256").update(CONTENT).digest("hex"),
        url: "https://models.test/encoder.onnx",
      },
    ],
  }),
}));

it("mends a damaged model when it is downloaded again, and leaves a good one alone", async () => {
  const file = path.join(
    app.getPath("userData"),
    "local-models/tovrin-local-meetings/encoder.onnx",
  );
  const download = () => downloadMeetingModel(() => {});
  expect(await download()).toMatchObject({ downloaded: true });
  await download();
  expect(requests).toHaveLength(1);
  fs.writeFileSync(file, "who said WHAT");
  expect(await download()).toMatchObject({ downloaded: true, progressPct: 100 });
  expect(fs.readFileSync(file, "utf8")).toBe(CONTENT);
});
