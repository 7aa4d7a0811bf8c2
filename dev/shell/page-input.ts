import { describeKey, modifierBits } from "./us-keyboard.ts";

/** The browser itself waits three times as long. */
const INPUT_TIMEOUT_MS = 5000;

/** Hands and keyboard of a person before a page, which can't tell them from real ones. */
export class PageInput {
  readonly #send: (method: string, params: object) => Promise<unknown>;
  readonly #onResponsive: (isResponsive: boolean) => void;
  readonly #heldKeys = new Set<string>();

  /** A page that hangs is noticed only here, by input that it leaves unanswered. */
  constructor(
    send: (method: string, params: object) => Promise<unknown>,
    onResponsive: (isResponsive: boolean) => void,
  ) {
    this.#send = send;
    this.#onResponsive = onResponsive;
  }

  async #dispatch(method: string, params: object): Promise<void> {
    let isHung = false;
    const late = setTimeout(() => {
      isHung = true;
      this.#onResponsive(false);
    }, INPUT_TIMEOUT_MS).unref();
    try {
      await this.#send(`Input.${method}`, params);
    } finally {
      clearTimeout(late);
    }
    if (isHung) this.#onResponsive(true);
  }

  insertText(text: string): Promise<void> {
    return this.#dispatch("insertText", { text });
  }

  async click(x: number, y: number, button: "left" | "right" = "left"): Promise<void> {
    await this.point("mouseMoved", x, y, "none");
    await this.point("mousePressed", x, y, button);
    await this.point("mouseReleased", x, y, button);
  }

  /** One event of a pointer whose button is held down before it or after it. */
  async point(type: string, x: number, y: number, button = "left"): Promise<void> {
    await this.#dispatch("dispatchMouseEvent", { type, x, y, button, clickCount: 1 });
  }

  /** One key goes down or up; those that are down stay so for the next ones. */
  async key(type: "keyDown" | "keyUp", code: string): Promise<void> {
    if (type === "keyDown") this.#heldKeys.add(code);
    else this.#heldKeys.delete(code);
    const modifiers = modifierBits(this.#heldKeys);
    const key = describeKey(code, modifiers);
    const kind = type === "keyDown" && key.text === undefined ? "rawKeyDown" : type;
    await this.#dispatch("dispatchKeyEvent", { type: kind, modifiers, ...key });
  }

  /** An entry of the menu "Edit", such as "selectAll". */
  edit(command: string): void {
    this.#dispatch("dispatchKeyEvent", { type: "rawKeyDown", commands: [command] }).catch(() => {});
  }
}
