type BoxOptions = Electron.MessageBoxOptions;

/** Buttons that a test wants pressed in the next message boxes. */
export const plannedAnswers: string[] = [];
export const shownBoxes: { title: string; message: string; buttons: string[] }[] = [];

/** Nobody sits at the screen: without a planned answer, the box is cancelled. */
export const dialog = {
  async showMessageBox(first: unknown, second?: BoxOptions) {
    const options = second ?? (first as BoxOptions);
    const { title = "", message, buttons = ["OK"], cancelId = 0 } = options;
    shownBoxes.push({ title, message, buttons });
    const planned = buttons.indexOf(plannedAnswers.shift() ?? "");
    return { response: planned >= 0 ? planned : cancelId, checkboxChecked: false };
  },
  showErrorBox(title: string, message: string) {
    shownBoxes.push({ title, message, buttons: ["OK"] });
    console.error(`${title}: ${message}`);
  },
  showOpenDialog: async () => ({ canceled: true, filePaths: [] }),
  showSaveDialog: async () => ({ canceled: true, filePath: "" }),
} satisfies Partial<Electron.Dialog>;
