import { withoutControlCharacters } from "../../src/shared/without-control-characters.ts";

/** What is selected and copied by a key may be pasted into a terminal, as what a button copies. */
export function copyNoControlCharacters(): void {
  addEventListener("copy", (event) => {
    const selected = String(getSelection());
    const clean = withoutControlCharacters(selected);
    if (clean === selected) return;
    event.clipboardData?.setData("text/plain", clean);
    event.preventDefault();
  });
}
