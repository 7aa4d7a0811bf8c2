import { expect, it, vi } from "vitest";
import { writeClipboardText } from "./write-clipboard-text.ts";

const desktop = vi.hoisted(() => ({ clipboard: "", write: async () => {} }));
vi.mock("electron", () => ({
  ClipboardItem: class {},
  clipboard: {
    readText: async () => desktop.clipboard,
    write: () => desktop.write(),
    writeText: async (text: string) => {
      desktop.clipboard = text;
    },
  },
}));

it.each([
  ["refuses them", () => Promise.reject(new Error("Unknown format"))],
  ["writes nothing under them", async () => {}],
])(
  "puts a text on the clipboard although the shell, asked by X11's names, %s",
  async (_, write) => {
    Object.assign(desktop, { clipboard: "a password", write });
    for (const text of ["Said.", "Said twice.", "Said twice.", "Said later."]) {
      await writeClipboardText(text);
      expect(desktop.clipboard).toBe(text);
    }
  },
);
