import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { buffer } from "node:stream/consumers";
import { setTimeout as delay } from "node:timers/promises";

const TEXT = "text/plain";
/** The display's own name for text. */
const X11_TEXT = 'electron application/osclipboard;format="UTF8_STRING"';
const NEXT_OWNER_DELAY_MS = 500;
const LOOK_AGAIN_MS = 1;
type Content = Map<string, Blob>;

export class ClipboardItem {
  readonly #items: Record<string, unknown>;

  constructor(items: Record<string, unknown>) {
    this.#items = items;
  }

  get types(): string[] {
    return Object.keys(this.#items);
  }

  async getType(type: string): Promise<Blob> {
    if (!Object.hasOwn(this.#items, type)) throw new Error(`The type ${type} is not there.`);
    const value = await this.#items[type];
    return value instanceof Blob ? value : new Blob([String(value)], { type });
  }
}

function startOwner(selection: string) {
  const owner = spawn("xclip", ["-selection", selection, "-i", "-quiet"], {
    stdio: ["pipe", "ignore", "pipe"],
  });
  owner.on("error", () => {});
  owner.stdin.on("error", () => {});
  return owner;
}

/**
 * The display hears of a new owner a moment after its words, when that begins to wait for others. A
 * paste in between would find nothing.
 */
async function untilAsleep(pid = 0): Promise<void> {
  const isRunning = () => {
    try {
      return / R /.test(readFileSync(`/proc/${pid}/stat`, "utf8"));
    } catch {
      return false;
    }
  };
  do await delay(LOOK_AGAIN_MS);
  while (isRunning());
}

/** The display's clipboard holds text; whatever else was written with it is kept here. */
class ShellClipboard {
  readonly #selection: "clipboard" | "primary";
  #content: Content = new Map();
  /** The process that offers our text to other programs, for as long as nobody else writes. */
  #owner: ReturnType<typeof startOwner> | null = null;
  /** Waits for the next text: the real shell writes within a millisecond, and a start takes many. */
  #nextOwner: ReturnType<typeof startOwner> | null = null;

  constructor(selection: "clipboard" | "primary") {
    this.#selection = selection;
    process.once("exit", () => {
      this.#owner?.kill();
      this.#nextOwner?.kill();
    });
  }

  async #readDisplay(): Promise<string | null> {
    if (!process.env.DISPLAY) return null;
    const reader = spawn("xclip", ["-selection", this.#selection, "-o"], {
      stdio: ["ignore", "pipe", "ignore"],
    });
    const failed = new Promise<null>((resolve) => reader.once("error", () => resolve(null)));
    return Promise.race([failed, buffer(reader.stdout).then((text) => text.toString("utf8"))]);
  }

  async #writeDisplay(text: string): Promise<void> {
    if (!process.env.DISPLAY) return;
    const owner = this.#nextOwner ?? startOwner(this.#selection);
    this.#nextOwner = null;
    this.#owner = owner;
    owner.once("exit", () => {
      if (this.#owner === owner) this.#owner = null;
    });
    // Its first words come as it asks for the selection.
    const taken = new Promise<void>((resolve) => {
      owner.once("error", () => resolve());
      owner.once("exit", () => resolve());
      owner.stderr.once("data", () => resolve());
    });
    owner.stdin.end(text);
    await taken;
    await untilAsleep(owner.pid);
    // Later: whoever wrote wants to go on, and a start holds everything up.
    setTimeout(() => {
      this.#nextOwner ??= startOwner(this.#selection);
    }, NEXT_OWNER_DELAY_MS).unref();
  }

  async #current(): Promise<Content> {
    const onDisplay = await this.#readDisplay();
    const own = await this.#content.get(TEXT)?.text();
    if (onDisplay === null || onDisplay === (own ?? "")) return this.#content;
    return new Map([[TEXT, new Blob([onDisplay], { type: TEXT })]]);
  }

  async #replace(content: Content): Promise<void> {
    this.#content = content;
    await this.#writeDisplay((await content.get(TEXT)?.text()) ?? "");
  }

  async readText(): Promise<string> {
    return (await (await this.#current()).get(TEXT)?.text()) ?? "";
  }

  writeText(text: string): Promise<void> {
    return this.write([new ClipboardItem({ [TEXT]: text })]);
  }

  async has(type: string): Promise<boolean> {
    return (await this.#current()).has(type);
  }

  async read(): Promise<ClipboardItem[]> {
    const content = await this.#current();
    return content.size > 0 ? [new ClipboardItem(Object.fromEntries(content))] : [];
  }

  async write(items: ClipboardItem[]): Promise<void> {
    const content: Content = new Map();
    for (const item of items) {
      for (const type of item.types) content.set(type, await item.getType(type));
    }
    // Like the real shell: what it is told to be text becomes the primary selection, too.
    const text = await content.get(TEXT)?.text();
    if (text && this !== selection) await selection.writeText(text);
    const x11Text = content.get(X11_TEXT);
    if (x11Text) content.set(TEXT, x11Text);
    await this.#replace(content);
  }

  clear(): void {
    void this.#replace(new Map());
  }
}

const selection: ShellClipboard = new ShellClipboard("primary");
export const clipboard = Object.assign(new ShellClipboard("clipboard"), { selection });
