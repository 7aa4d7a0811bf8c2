interface MainWindowCloseResult {
  action: "close" | "hide";
  trayNoticeShown: boolean;
}

interface MainWindowCloseRequest {
  preventDefault: () => void;
  hideWindow: () => void;
  showTrayNotice: () => void;
}

/** Closing the main window only hides it, which users are told once, until the application quits. */
export function createMainWindowClosePolicy() {
  let quitting = false;
  let noticeShown = false;
  return {
    markAppQuitting() {
      quitting = true;
    },
    handleClose(request: MainWindowCloseRequest): MainWindowCloseResult {
      if (quitting) return { action: "close", trayNoticeShown: false };
      request.preventDefault();
      request.hideWindow();
      const trayNoticeShown = !noticeShown;
      // Counts even when the balloon cannot be shown: one try is enough.
      noticeShown = true;
      if (trayNoticeShown) request.showTrayNotice();
      return { action: "hide", trayNoticeShown };
    },
  };
}
