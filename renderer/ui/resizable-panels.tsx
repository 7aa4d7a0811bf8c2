/*
 * Lays out panels in a row or column and lets the user drag the handles between them. The group
 * holds the sizes and hands each panel its own through one context, and each handle the start of
 * its drag through another. A drag turns the pointer's way into percent of the group's length, has
 * `resizePair` apply the limits, and stores the result, which draws the panels anew. Panels and
 * handles are matched by their order among the group's children.
 */
import {
  Children,
  type ComponentProps,
  createContext,
  isValidElement,
  type PointerEvent,
  type ReactNode,
  useContext,
  useState,
} from "react";
import { classNames } from "./class-names.ts";
import { computeInitialSizes, type PanelLimits, resizePair } from "./panel-sizes.ts";

type Direction = "horizontal" | "vertical";

/**
 * The defaults serve a panel or handle that no group has placed: half the room, and a drag that
 * does nothing.
 */
const PanelSize = createContext(50);
const HandleDrag = createContext<{
  direction: Direction;
  startDrag: (event: PointerEvent<HTMLElement>) => void;
}>({ direction: "horizontal", startDrag: () => {} });

type ResizablePanelProps = ComponentProps<"div"> & PanelLimits;

/**
 * The group reads the limits from the element's props. They are taken out here only so that they
 * don't end up as attributes of the `div`.
 */
export function ResizablePanel({
  className,
  style,
  defaultSize: _defaultSize,
  minSize: _minSize,
  maxSize: _maxSize,
  ...settings
}: ResizablePanelProps) {
  const size = useContext(PanelSize);
  return (
    <div
      className={classNames("min-h-0 min-w-0 overflow-hidden", className)}
      // Growing from nothing leaves the handles their own width.
      style={{ flex: `${size} 1 0`, ...style }}
      {...settings}
    />
  );
}

/**
 * The separator's orientation is that of the line itself, so it is the opposite of the group's
 * direction. `touch-none` keeps the browser from scrolling on a touch, which would end the drag.
 */
export function ResizableHandle({ withHandle = false }: { withHandle?: boolean }) {
  const { direction, startDrag } = useContext(HandleDrag);
  const isVertical = direction === "vertical";
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule has no room for a grip
    <div
      role="separator"
      aria-orientation={isVertical ? "horizontal" : "vertical"}
      onPointerDown={startDrag}
      className={classNames(
        "group grid shrink-0 touch-none place-content-center",
        isVertical ? "h-2 cursor-row-resize" : "w-3 cursor-col-resize",
      )}
    >
      {withHandle && (
        <span
          className={classNames(
            "rounded-full bg-border transition-colors group-hover:bg-control",
            isVertical ? "h-1.5 w-10" : "h-10 w-1.5",
          )}
        />
      )}
    </div>
  );
}

type ResizablePanelGroupProps = ComponentProps<"div"> & { direction?: Direction };

/** Its children are panels, a handle between two of them, and anything else. */
export function ResizablePanelGroup({
  direction = "horizontal",
  className,
  children,
  ...settings
}: ResizablePanelGroupProps) {
  // Drops empty children and gives the others keys, but doesn't look into fragments: a panel
  // inside one, or inside another component, isn't counted.
  const items = Children.toArray(children);
  const panels = items
    .filter((item) => isValidElement<PanelLimits>(item) && item.type === ResizablePanel)
    .map((item) => (item as { props: PanelLimits }).props);
  const [draggedSizes, setSizes] = useState<number[]>([]);
  // Until the first drag the sizes follow the panels' defaults. Dragged sizes hold only while the
  // number of panels fits them, so adding or removing one brings the defaults back.
  const sizes = draggedSizes.length === panels.length ? draggedSizes : computeInitialSizes(panels);

  // Handle 0 divides panels 0 and 1, handle 1 panels 1 and 2. `sizes` stays as it was when the
  // drag began, and each move is reckoned from there, so rounding and limits don't add up along
  // the way.
  const startDrag = (handle: number) => (event: PointerEvent<HTMLElement>) => {
    const grip: HTMLElement = event.currentTarget;
    const box = grip.parentElement?.getBoundingClientRect();
    const [first, second] = [panels[handle], panels[handle + 1]];
    const [firstSize, secondSize] = [sizes[handle], sizes[handle + 1]];
    const isVertical = direction === "vertical";
    const length = isVertical ? box?.height : box?.width;
    const positionOf = ({ clientX, clientY }: { clientX: number; clientY: number }) =>
      isVertical ? clientY : clientX;
    // Without a length to divide by, or a panel on both sides, no drag begins. Sizes are compared
    // with undefined because 0 is a valid one.
    if (!length || !first || !second || firstSize === undefined || secondSize === undefined) return;
    const start = positionOf(event);
    const drag = new AbortController();
    const { signal } = drag;
    // With the capture the grip gets the moves even when the pointer has left it.
    grip.setPointerCapture(event.pointerId);
    grip.addEventListener(
      "pointermove",
      (move) => {
        // In a group 800 px wide, 80 px to the right are 10 percent, which turns 50 and 50 into 60
        // and 40.
        const delta = ((positionOf(move) - start) / length) * 100;
        const pair = resizePair([firstSize, secondSize], delta, [first, second]);
        // `with` copies the array, so React sees a new state; the other panels keep their sizes.
        setSizes(sizes.with(handle, pair[0]).with(handle + 1, pair[1]));
      },
      { signal },
    );
    // The capture ends on release as well as when the browser cancels the pointer; either removes
    // both listeners.
    grip.addEventListener("lostpointercapture", () => drag.abort(), { signal });
  };

  // Both counters start anew with each drawing and rely on `place` being called in the order of
  // the children.
  let panel = -1;
  let handle = -1;
  const place = (item: ReactNode) => {
    if (!isValidElement(item)) return item;
    if (item.type === ResizablePanel) {
      panel += 1;
      return (
        <PanelSize key={item.key} value={sizes[panel] ?? 50}>
          {item}
        </PanelSize>
      );
    }
    if (item.type !== ResizableHandle) return item;
    handle += 1;
    // The wrapper stands in the list in the item's place, so it needs the item's key.
    return (
      <HandleDrag key={item.key} value={{ direction, startDrag: startDrag(handle) }}>
        {item}
      </HandleDrag>
    );
  };
  return (
    <div
      className={classNames("flex size-full", direction === "vertical" && "flex-col", className)}
      {...settings}
    >
      {items.map(place)}
    </div>
  );
}
