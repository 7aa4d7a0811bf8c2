import { create } from "zustand";

interface CopilotRunTogglesStore {
  includeScreenshot: boolean;
  defaultIncludeScreenshot: boolean;
  launching: boolean;
  setOption(name: "includeScreenshot", value: boolean): void;
  /** The default also becomes the choice, unless the user's own is to stay. */
  setDefaults(
    defaults: { defaultIncludeScreenshot?: boolean },
    options?: { resetCurrent?: boolean },
  ): void;
  setLaunching(launching: boolean): void;
  resetToggles(): void;
}

/** What the next question of the Copilot tab takes along. */
export const useCopilotRunTogglesStore = create<CopilotRunTogglesStore>((set) => ({
  includeScreenshot: true,
  defaultIncludeScreenshot: true,
  launching: false,
  setOption: (name, value) => set({ [name]: value }),
  setDefaults: ({ defaultIncludeScreenshot = true }, { resetCurrent = true } = {}) =>
    set({
      defaultIncludeScreenshot,
      ...(resetCurrent ? { includeScreenshot: defaultIncludeScreenshot } : {}),
    }),
  setLaunching: (launching) => set({ launching }),
  resetToggles: () =>
    set(({ defaultIncludeScreenshot }) => ({ includeScreenshot: defaultIncludeScreenshot })),
}));
