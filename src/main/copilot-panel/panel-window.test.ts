import { expect, it, vi } from "vitest";
import { findPanelBounds } from "./panel-window.ts";

vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));

const area = { x: 0, y: 0, width: 1280, height: 768 };
const PILL = { width: 420, height: 105 };

it.each([
  ["in its corner", { x: 100, y: 650, ...PILL }, { x: 760, y: 320 }],
  ["above a pill that stands there", { x: 856, y: 650, ...PILL }, { x: 760, y: 222 }],
  ["beside a pill too high for that", { x: 856, y: 400, ...PILL }, { x: 348, y: 320 }],
  ["in its corner without room anywhere", { x: 400, y: 400, ...PILL }, { x: 760, y: 320 }],
])("comes up %s", (_name, overlay, corner) => {
  expect(findPanelBounds(area, overlay)).toMatchObject(corner);
});
