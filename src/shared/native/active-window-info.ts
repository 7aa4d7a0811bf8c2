export type WindowRectangle = {
  x: number;
  y: number;
  width: number;
  height: number;
};

/** The window of another application that is in front. Rectangles are in device-independent pixels. */
export type ActiveWindowInfo = {
  title: string;
  processName: string;
  pid: number | null;
  hwnd: string | null;
  activeElement: null;
  bounds: WindowRectangle | null;
  clientBounds: WindowRectangle | null;
  displayId: string;
};

export const EMPTY_ACTIVE_WINDOW: Readonly<ActiveWindowInfo> = Object.freeze({
  title: "",
  processName: "",
  pid: null,
  hwnd: null,
  activeElement: null,
  bounds: null,
  clientBounds: null,
  displayId: "",
});
