import { type RefObject, useCallback, useEffect, useLayoutEffect, useState } from "react";
import { flushSync } from "react-dom";

/**
 * Who moves the conversation. A new answer stays below its question while it grows; the button at
 * the corner has the end followed; and whatever the user does to scroll stops both.
 */
type ConversationScrollState = {
  mode: "userControlled" | "answerPinned" | "bottomFollow";
  /** The answer that the mode is about. */
  assistantKey: string;
};

/** Where each chat was left. It is known by its first turn, which is gone once the chat is closed. */
const leftAt = new WeakMap<object, { scroll: ConversationScrollState; top: number }>();

const SCROLL_KEYS = ["ArrowDown", "ArrowUp", "End", "Home", "PageDown", "PageUp", " "];
const SCROLL_BAR_ZONE_PX = 14;
const NEAR_END_PX = 16;

const distanceToEnd = (area: HTMLElement): number =>
  area.scrollHeight - area.clientHeight - area.scrollTop;

const findTurn = (area: HTMLElement, key: string): HTMLElement | null =>
  area.querySelector(`[data-turn="${key}"]`);

function isOnScrollBar({ clientX, clientY }: PointerEvent, area: HTMLElement): boolean {
  const { right, bottom } = area.getBoundingClientRect();
  return right - clientX <= SCROLL_BAR_ZONE_PX || bottom - clientY <= SCROLL_BAR_ZONE_PX;
}

/** Calls `onScroll` for what only the user does; the view's own scrolling raises scroll events too. */
function watchUserScrolling(area: HTMLElement, onScroll: () => void): () => void {
  const stop = new AbortController();
  const options = { passive: true, signal: stop.signal };
  area.addEventListener("wheel", onScroll, options);
  area.addEventListener("touchmove", onScroll, options);
  area.addEventListener(
    "pointerdown",
    (event) => isOnScrollBar(event, area) && onScroll(),
    options,
  );
  area.addEventListener("keydown", ({ key }) => SCROLL_KEYS.includes(key) && onScroll(), options);
  return () => stop.abort();
}

/** Calls `onResize` now and, at most once a frame, whenever one of the elements has a new size. */
function watchSizes(elements: (Element | null)[], onResize: () => void): () => void {
  const observer = new ResizeObserver(onResize);
  for (const element of elements) if (element) observer.observe(element);
  onResize();
  return () => observer.disconnect();
}

interface ConversationScrollOptions {
  area: RefObject<HTMLElement | null>;
  isShown: boolean;
  /** Empty without an answer. */
  latestKey: string;
  questionKey: string;
  /** A question that has no answer yet. */
  waitingQuestionKey: string;
  firstTurn: object | undefined;
}

/** For one chat: another one needs a view of its own. */
export function useConversationScroll({
  area,
  isShown,
  latestKey,
  questionKey,
  waitingQuestionKey,
  firstTurn,
}: ConversationScrollOptions) {
  const [left] = useState(() => (firstTurn ? leftAt.get(firstTurn) : undefined));
  const [scroll, setScroll] = useState<ConversationScrollState>(
    left?.scroll ?? { mode: "userControlled", assistantKey: "" },
  );
  const { mode } = scroll;
  const isLatest = scroll.assistantKey === latestKey && latestKey !== "";
  const pinnedQuestionKey = isShown && isLatest && mode === "answerPinned" ? questionKey : "";

  useLayoutEffect(() => {
    if (left && area.current) area.current.scrollTop = left.top;
  }, [area, left]);
  useLayoutEffect(() => {
    const element = area.current;
    if (!element || !firstTurn) return;
    return () => void leftAt.set(firstTurn, { scroll, top: element.scrollTop });
  }, [area, firstTurn, scroll]);

  useLayoutEffect(() => {
    if (!isShown) return;
    setScroll((current) => {
      if (latestKey === "") return { mode: "userControlled", assistantKey: "" };
      if (current.assistantKey === latestKey) return current;
      return { mode: "answerPinned", assistantKey: latestKey };
    });
  }, [isShown, latestKey]);

  const isFollowing = isShown && mode !== "userControlled";
  useEffect(() => {
    const element = area.current;
    if (!isFollowing || !element) return;
    return watchUserScrolling(element, () => {
      const topOfAnswer = () => findTurn(element, latestKey)?.getBoundingClientRect().top ?? 0;
      const before = topOfAnswer();
      flushSync(() => setScroll((current) => ({ ...current, mode: "userControlled" })));
      // A long question was cut short while it was pinned; what is read must not jump.
      element.scrollTop += topOfAnswer() - before;
    });
  }, [area, isFollowing, latestKey]);

  useLayoutEffect(() => {
    const element = area.current;
    const answer = element && findTurn(element, latestKey);
    if (!isFollowing || !isLatest || !answer) return;
    const question = findTurn(element, questionKey);
    return watchSizes([element, element.firstElementChild, question, answer], () => {
      const belowQuestion = element.getBoundingClientRect().top + (question?.offsetHeight ?? 0);
      element.scrollTop =
        mode === "bottomFollow"
          ? element.scrollHeight
          : element.scrollTop + answer.getBoundingClientRect().top - belowQuestion;
    });
  }, [area, isFollowing, isLatest, mode, latestKey, questionKey]);

  const followEnd = useCallback(() => {
    if (area.current) area.current.scrollTop = area.current.scrollHeight;
    if (latestKey) setScroll({ mode: "bottomFollow", assistantKey: latestKey });
  }, [area, latestKey]);

  // The question that was just asked is at the end; its answer pins itself when it comes.
  useLayoutEffect(() => {
    if (isShown && waitingQuestionKey) followEnd();
  }, [isShown, waitingQuestionKey, followEnd]);

  return { pinnedQuestionKey, followEnd };
}

/** Whether there is something worth a jump below what is seen. */
export function useIsFarFromEnd(area: RefObject<HTMLElement | null>): boolean {
  const [isFar, setIsFar] = useState(false);
  useEffect(() => {
    const element = area.current;
    if (!element) return;
    let frame = 0;
    const measure = () => setIsFar(distanceToEnd(element) > NEAR_END_PX);
    const measureSoon = () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(measure);
    };
    element.addEventListener("scroll", measureSoon, { passive: true });
    const stopWatching = watchSizes([element, element.firstElementChild], measure);
    return () => {
      element.removeEventListener("scroll", measureSoon);
      cancelAnimationFrame(frame);
      stopWatching();
    };
  }, [area]);
  return isFar;
}
