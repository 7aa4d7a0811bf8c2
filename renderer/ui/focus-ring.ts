/** Shown for the keyboard only, and apart from the control, so that it is seen on every fill. */
export const FOCUS_RING =
  "focus-visible:outline-2 focus-visible:outline-ring focus-visible:outline-offset-2";
