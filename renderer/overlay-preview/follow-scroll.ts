/** Closer to the end than this, the user wants to see the newest words. */
const FOLLOW_DISTANCE_PX = 12;

interface ScrollBox {
  scrollHeight: number;
  clientHeight: number;
  scrollTop: number;
}

export interface FollowState {
  /** The newest line is kept in view. */
  following: boolean;
  /** Words came while the user was reading back. */
  hasNewText: boolean;
}

export interface DrawnText {
  sessionSequence: number;
  text: string;
  visible: boolean;
}

export const FOLLOWING: Readonly<FollowState> = Object.freeze({
  following: true,
  hasNewText: false,
});

const isNearEnd = ({ scrollHeight, clientHeight, scrollTop }: ScrollBox): boolean =>
  scrollHeight - clientHeight - scrollTop <= FOLLOW_DISTANCE_PX;

export function followAfterScroll(state: FollowState, box: ScrollBox): FollowState {
  return isNearEnd(box) ? FOLLOWING : { ...state, following: false };
}

/** `box` is the text area before the wheel has moved it. */
export function followAfterWheel(state: FollowState, box: ScrollBox, deltaY: number): FollowState {
  if (box.scrollHeight <= box.clientHeight) return state;
  return deltaY < 0 ? { ...state, following: false } : followAfterScroll(state, box);
}

export function followAfterText(
  state: FollowState,
  previous: DrawnText,
  next: DrawnText,
): FollowState {
  const isNewSession = next.sessionSequence !== previous.sessionSequence;
  if (isNewSession || !next.visible || state.following) return FOLLOWING;
  return next.text === previous.text ? state : { following: false, hasNewText: true };
}
