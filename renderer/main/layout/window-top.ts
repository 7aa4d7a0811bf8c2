/** For what stands at the window's upper edge: it drags the window and leaves the system's buttons room. */
export const WINDOW_TOP =
  "pr-[calc(100%-env(titlebar-area-width,100%)+12px)] pl-4 [-webkit-app-region:drag] [&_button]:[-webkit-app-region:no-drag]";
