import { EventEmitter } from "node:events";

const PANEL_HEIGHT = 32;

export interface DisplayArea extends Electron.Rectangle {
  scaleFactor?: number;
}

function makeDisplay(id: number, area: DisplayArea): Electron.Display {
  const { x, y, width, height, scaleFactor = Number(process.env.SHELL_SCALE_FACTOR ?? 1) } = area;
  const workArea = { x, y: y + PANEL_HEIGHT, width, height: height - PANEL_HEIGHT };
  const size = { width, height };
  return {
    id,
    bounds: { x, y, width, height },
    workArea,
    size,
    workAreaSize: { width: workArea.width, height: workArea.height },
    scaleFactor,
    rotation: 0,
    label: `Display ${id}`,
    internal: false,
    detected: true,
    accelerometerSupport: "unknown",
    touchSupport: "unknown",
    monochrome: false,
    colorDepth: 24,
    colorSpace: "",
    depthPerComponent: 8,
    displayFrequency: 60,
    maximumCursorSize: { width: 0, height: 0 },
    nativeOrigin: { x, y },
  };
}

function distance(point: Electron.Point, area: Electron.Rectangle): number {
  const beside = (at: number, start: number, length: number) =>
    Math.max(start - at, 0, at - (start + length - 1));
  return Math.hypot(beside(point.x, area.x, area.width), beside(point.y, area.y, area.height));
}

function overlap(a: Electron.Rectangle, b: Electron.Rectangle): number {
  const shared = (start: number, length: number, otherStart: number, otherLength: number) =>
    Math.max(0, Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart));
  return shared(a.x, a.width, b.x, b.width) * shared(a.y, a.height, b.y, b.height);
}

/** Displays and cursor stand where a test puts them. */
class ShellScreen extends EventEmitter {
  #displays = [makeDisplay(1, { x: 0, y: 0, width: 1920, height: 1080 })];
  #cursor: Electron.Point = { x: 0, y: 0 };

  getCursorScreenPoint(): Electron.Point {
    return { ...this.#cursor };
  }

  getAllDisplays(): Electron.Display[] {
    return [...this.#displays];
  }

  getPrimaryDisplay(): Electron.Display {
    const [primary] = this.#displays;
    if (!primary) throw new Error("No display is connected.");
    return primary;
  }

  getDisplayNearestPoint(point: Electron.Point): Electron.Display {
    return this.#displays.reduce((best, display) =>
      distance(point, display.bounds) < distance(point, best.bounds) ? display : best,
    );
  }

  getDisplayMatching(area: Electron.Rectangle): Electron.Display {
    const best = this.#displays.reduce((found, display) =>
      overlap(area, display.bounds) > overlap(area, found.bounds) ? display : found,
    );
    if (overlap(area, best.bounds) > 0) return best;
    return this.getDisplayNearestPoint({
      x: area.x + area.width / 2,
      y: area.y + area.height / 2,
    });
  }

  /** Displays stand in a row from 0 on: in pixels, each begins where the one before it ends. */
  screenToDipRect(_window: unknown, rect: Electron.Rectangle): Electron.Rectangle {
    let start = 0;
    for (const { bounds, scaleFactor } of this.#displays) {
      const end = start + bounds.width * scaleFactor;
      if (rect.x + rect.width / 2 < end) {
        return {
          x: Math.floor(bounds.x + (rect.x - start) / scaleFactor),
          y: Math.floor(bounds.y + rect.y / scaleFactor),
          width: Math.ceil(rect.width / scaleFactor),
          height: Math.ceil(rect.height / scaleFactor),
        };
      }
      start = end;
    }
    return rect;
  }

  moveCursor(point: Electron.Point): void {
    this.#cursor = point;
  }

  connectDisplays(areas: DisplayArea[]): void {
    const before = this.#displays;
    this.#displays = areas.map((area, index) => makeDisplay(index + 1, area));
    for (const display of this.#displays.slice(before.length)) {
      this.emit("display-added", {}, display);
    }
    for (const display of before.slice(areas.length)) this.emit("display-removed", {}, display);
    this.#displays.slice(0, before.length).forEach((display, index) => {
      if (JSON.stringify(display) === JSON.stringify(before[index])) return;
      this.emit("display-metrics-changed", {}, display, ["bounds", "workArea", "scaleFactor"]);
    });
  }
}

export const screen = new ShellScreen() satisfies Pick<
  Electron.Screen,
  | "getAllDisplays"
  | "getCursorScreenPoint"
  | "getDisplayMatching"
  | "getDisplayNearestPoint"
  | "getPrimaryDisplay"
  | "screenToDipRect"
>;
