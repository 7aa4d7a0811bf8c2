import { ArrowDown, Maximize2, Minimize2 } from "lucide-react";
import {
  type CSSProperties,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import type { OverlayPreviewState } from "../../src/shared/overlay/overlay-payload.ts";
import { scheduleTwoFramePaintAck } from "../ui/two-frame-paint-ack.ts";
import {
  type DrawnText,
  FOLLOWING,
  type FollowState,
  followAfterScroll,
  followAfterText,
  followAfterWheel,
} from "./follow-scroll.ts";

interface PreviewStore {
  getView: () => OverlayPreviewState;
  subscribe: (listener: () => void) => () => void;
}

const NOTHING_DRAWN: DrawnText = { sessionSequence: 0, text: "", visible: false };

function scrollToEnd(area: HTMLElement): void {
  area.scrollTop = area.scrollHeight;
}

/** The words may still change: the recording has ended, its final transcript is not there yet. */
const isProvisional = ({ visible, phase, transcriptFinal }: OverlayPreviewState): boolean =>
  visible && phase === "processing" && !transcriptFinal;

function useReportedPaint({ generation, sequence }: OverlayPreviewState): void {
  useLayoutEffect(() => {
    // Never withdrawn: fast updates would otherwise keep the card from being revealed.
    const report = () => bridge().overlayPreviewReportPaint({ generation, sequence });
    scheduleTwoFramePaintAck(report, null);
  }, [generation, sequence]);
}

function reportContentHeight(area: HTMLElement, sequence: number): void {
  const height = Math.ceil(area.scrollHeight);
  bridge().overlayPreviewReportContentHeight({ sequence, height });
}

export function OverlayPreviewView({ store }: { store: PreviewStore }) {
  const view = useSyncExternalStore(store.subscribe, store.getView);
  const { sequence, sessionSequence, text, visible, presentationMode, size, css } = view;
  const isFull = presentationMode === "full";

  const areaRef = useRef<HTMLDivElement>(null);
  const contentRef = useRef<HTMLDivElement>(null);
  const drawnRef = useRef(NOTHING_DRAWN);
  // The follow state is needed in the same event that changes it; only the button is drawn.
  const followRef = useRef<FollowState>(FOLLOWING);
  const [hasNewText, setHasNewText] = useState(false);
  const setFollow = (next: FollowState) => {
    followRef.current = next;
    setHasNewText(next.hasNewText);
  };
  const follow = () => {
    setFollow(FOLLOWING);
    if (areaRef.current) scrollToEnd(areaRef.current);
  };

  useReportedPaint(view);

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once for each drawn change of these
  useLayoutEffect(() => {
    const area = areaRef.current;
    if (!area) return;
    const drawn = { sessionSequence, text, visible };
    setFollow(followAfterText(followRef.current, drawnRef.current, drawn));
    drawnRef.current = drawn;
    if (isFull) reportContentHeight(area, sequence);
    if (followRef.current.following) scrollToEnd(area);
  }, [sequence, sessionSequence, text, visible, isFull]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another recording is measured anew
  useEffect(() => {
    const area = areaRef.current;
    const content = contentRef.current;
    if (!(visible && isFull && area && content)) return;
    const sizes = new ResizeObserver(() => reportContentHeight(area, store.getView().sequence));
    sizes.observe(content);
    return () => sizes.disconnect();
  }, [store, visible, isFull, sessionSequence]);

  const togglePresentation = () => {
    setFollow(FOLLOWING);
    bridge().overlayPreviewSetTemporaryMode(isFull ? "compact" : "full");
  };
  const ToggleIcon = isFull ? Minimize2 : Maximize2;
  return (
    <div
      className="preview-card"
      data-visible={visible}
      data-mode={view.mode}
      data-phase={view.phase}
      data-presentation-mode={presentationMode}
      style={{ ...css, width: size.width, height: size.height } as CSSProperties}
    >
      <div
        ref={areaRef}
        className="preview-text"
        onScroll={({ currentTarget }) =>
          setFollow(followAfterScroll(followRef.current, currentTarget))
        }
        onWheelCapture={({ currentTarget, deltaY }) =>
          setFollow(followAfterWheel(followRef.current, currentTarget, deltaY))
        }
      >
        <div ref={contentRef} className="preview-content">
          {text}
          {isProvisional(view) && (
            <span className="preview-dots" aria-hidden>
              <i />
              <i />
              <i />
            </span>
          )}
        </div>
      </div>
      {hasNewText && (
        <button
          type="button"
          className="preview-new-text"
          aria-label="Show new transcript"
          title="Show new transcript"
          onClick={follow}
        >
          <ArrowDown aria-hidden />
        </button>
      )}
      <button
        type="button"
        className="preview-toggle"
        aria-label={isFull ? "Collapse live transcript" : "Show full live transcript"}
        title={isFull ? "Collapse transcript" : "Show full transcript"}
        onClick={togglePresentation}
      >
        <ToggleIcon aria-hidden />
      </button>
    </div>
  );
}
