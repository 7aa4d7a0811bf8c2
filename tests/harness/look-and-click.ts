import { waitFor } from "./start-shell.ts";
import type { TovrinRun } from "./start-tovrin.ts";

const findControl = (name: string) => `(() => {
  document.querySelector("[data-wanted]")?.removeAttribute("data-wanted");
  const controls = [...document.querySelectorAll("button, [role=menuitem], [role=tab]")];
  const wanted = controls.findLast(
    (control) =>
      [control.ariaLabel, control.textContent].includes(${JSON.stringify(name)}) &&
      control.checkVisibility() && !control.disabled && control.ariaDisabled !== "true",
  );
  wanted?.setAttribute("data-wanted", "");
  return wanted !== undefined;
})()`;

/** Clicks what can be used under this name in the main window, as soon as it is there: the last of its kind. */
export async function clickIn(tovrin: TovrinRun, name: string): Promise<void> {
  await waitFor(`"${name}"`, () => tovrin.inPage<boolean>("main", findControl(name)));
  await tovrin.shell.click((await tovrin.window("main")).id, "[data-wanted]");
}

/** What a user reads in the main window. */
export const readMainWindow = (tovrin: TovrinRun) =>
  tovrin.inPage<string>("main", "document.body.innerText");

export const seeIn = (tovrin: TovrinRun, text: string) =>
  waitFor(`"${text}" in the main window`, async () =>
    (await readMainWindow(tovrin)).includes(text),
  );
