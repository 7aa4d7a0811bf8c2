import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { desktopCapturer } from "../dev/shell/desktop-capturer.ts";
import { globalShortcut } from "../dev/shell/global-shortcut.ts";
import { startDesktop } from "./harness/desktop.ts";
import { startSoundDesk } from "./harness/sound-desk.ts";
import { type ShellRun, startShell, waitFor } from "./harness/start-shell.ts";

const FIXTURE = join(import.meta.dirname, "fixtures/shell-app");

interface Entry {
  what: string;
  name?: string;
  [detail: string]: unknown;
}

let run: ShellRun;
const events = (name?: string): Entry[] =>
  run.lines
    .filter((line) => line.startsWith("{"))
    .map((line) => JSON.parse(line) as Entry)
    .filter((entry) => name === undefined || entry.name === name);
const waitForEvent = (what: string, name?: string, count = 1) =>
  waitFor(`${what} of ${name}`, () => events(name).filter((e) => e.what === what)[count - 1]);
const ids = new Map<string, number>();
const inPage = (name: string, code: string) => run.shell.evaluate(ids.get(name) ?? 0, code);

beforeAll(async () => {
  run = startShell(FIXTURE);
  for (const name of ["one", "two", "three", "four", "five"]) await waitForEvent("loaded", name);
  for (const { title, id } of await run.shell.windows()) ids.set(title, id);
});
afterAll(() => run.stop());

test("five windows open, each with the bridge before the page's first line", async () => {
  expect(events()[0]).toEqual({ what: "module", ready: false, version: "9.8.7" });
  for (const name of ids.keys()) {
    expect(await inPage(name, "bridgeWasFirst && typeof require + typeof process")).toBe(
      "undefinedundefined",
    );
  }
  const shown = (await run.shell.windows()).filter((window) => window.visible);
  expect(shown.map(({ title }) => title)).toEqual(["one"]);
});

test("hidden windows go on drawing", async () => {
  const frames = await inPage(
    "five",
    `new Promise((resolve) => {
      let frames = 0;
      const draw = () => { frames += 1; requestAnimationFrame(draw); };
      draw();
      setTimeout(() => resolve(frames), 500);
    })`,
  );
  expect(frames).toBeGreaterThan(10);
});

test("values keep their kind on the way to the controller and back", async () => {
  const outcome = await inPage(
    "one",
    `(async () => {
      const block = new Uint8Array(4 * 2 ** 20).map((_, index) => index * 7);
      const answer = await api.echo(new Float32Array([0.5, -2]), block.buffer, undefined, {
        gone: undefined,
        day: new Date(7),
      });
      const [floats, bytes, nothing, record] = answer.args;
      return {
        kinds: answer.kinds,
        floats: floats instanceof Float32Array && [...floats],
        sameBytes: new Uint8Array(bytes).every((byte, index) => byte === block[index]),
        length: bytes.byteLength,
        nothing: nothing === undefined && "gone" in record && record.day.getTime() === 7,
        fromMainFrame: answer.fromMainFrame,
      };
    })()`,
  );
  expect(outcome).toEqual({
    kinds: ["Float32Array", "ArrayBuffer", "Undefined", "Object"],
    floats: [0.5, -2],
    sameBytes: true,
    length: 4 * 2 ** 20,
    nothing: true,
    fromMainFrame: true,
  });
});

test("a page hears events until it unsubscribes, and learns why a request failed", async () => {
  const outcome = await inPage(
    "two",
    `(async () => {
      const heard = [];
      const next = () => new Promise((resolve) => {
        const stop = api.onAnswer((...args) => { heard.push(args.length); stop(); resolve(args[0]); });
      });
      const first = next();
      api.askBack("a");
      api.askBack("b");
      const value = await first;
      await api.echo();
      return [value, heard, await api.fail().catch((error) => error.message)];
    })()`,
  );
  expect(outcome).toEqual([
    "a",
    [2],
    "Error invoking remote method 'fail': RangeError: out of reach",
  ]);
});

test("a sub-frame speaks for itself, not for its page", async () => {
  const answer = await inPage(
    "two",
    `new Promise((resolve) => {
      const frame = document.createElement("iframe");
      frame.src = "frame.html";
      frame.onload = () => resolve(frame.contentWindow.api.echo());
      document.body.append(frame);
    })`,
  );
  expect(answer).toMatchObject({ fromMainFrame: false, address: "frame.html" });
});

test("a page neither leaves for a refused address nor opens windows", async () => {
  await inPage(
    "three",
    `globalThis.opened = [window.open("frame.html"), window.open("frame.html", "", "popup")]; 0`,
  );
  expect(await waitForEvent("window-open", "three", 2)).toBeDefined();
  const stillOpen = () =>
    inPage("three", "opened.filter((window) => window && !window.closed).length");
  await waitFor("the windows to close", async () => (await stillOpen()) === 0);

  await inPage("three", `location.href = "forbidden.html"`);
  expect(await waitForEvent("will-navigate", "three")).toMatchObject({ prevented: true });
  expect(await inPage("three", "api.echo()")).toMatchObject({ address: "page.html" });
});

test("a right click on a field offers a menu whose entries edit it", async () => {
  const id = ids.get("one") ?? 0;
  await run.shell.click(id, "input");
  await run.shell.type(id, "words");
  await run.shell.click(id, "input", "right");
  expect(await waitForEvent("context-menu", "one")).toMatchObject({
    isEditable: true,
    selectionText: "",
    canCut: false,
  });
  expect(await run.shell.openMenu()).toEqual(["Select All", "Cut"]);
  await run.shell.chooseMenuEntry("Select All");
  await run.shell.click(id, "input", "right");
  expect(await waitForEvent("context-menu", "one", 2)).toMatchObject({ selectionText: "words" });
  await run.shell.chooseMenuEntry("Cut");
  await waitFor("the empty field", async () => {
    return (await inPage("one", `document.querySelector("input").value`)) === "";
  });
  expect(await run.shell.clipboardText()).toBe("words");
});

test("only the page that the application allows gets the microphone", async () => {
  const listen = `navigator.mediaDevices.getUserMedia({ audio: true }).then(
    (stream) => stream.getAudioTracks()[0].readyState,
    (error) => error.name,
  )`;
  expect(await inPage("one", listen)).toBe("live");
  expect(await inPage("two", listen)).toBe("NotAllowedError");
});

const CAPTURE = `navigator.mediaDevices.getDisplayMedia({ audio: true, video: { width: 1 } }).then(
  (stream) => [
    stream.getVideoTracks()[0].readyState,
    stream.getAudioTracks()[0].readyState,
    stream.getAudioTracks()[0].label,
  ],
  (error) => error.name,
)`;

test("a page captures the display as the application answers", async () => {
  expect(await inPage("one", CAPTURE)).toEqual(["live", "live", expect.any(String)]);
  expect(await inPage("two", CAPTURE)).toBe("NotAllowedError");
  expect(await inPage("one", CAPTURE.replace("audio: true, ", ""))).toBe("NotAllowedError");
});

test("what the computer plays is heard apart from the room", async () => {
  const desk = await startSoundDesk();
  const shell = startShell(FIXTURE, { env: desk.env });
  try {
    await shell.waitForLine('"loaded","name":"one"');
    expect(await shell.shell.evaluate(1, CAPTURE)).toEqual(["live", "live", "Computer"]);
  } finally {
    await shell.stop();
    await desk.stop();
  }
});

test("a global shortcut is heard with exactly its modifiers, and then by nobody else", async () => {
  const desktop = await startDesktop();
  vi.stubEnv("DISPLAY", desktop.env.DISPLAY);
  const heard = vi.fn();
  try {
    globalShortcut.register("`", heard);
    await waitFor("the shortcut", async () => {
      await desktop.clearText();
      await desktop.keyDown("grave");
      await desktop.keyUp("grave");
      await delay(100);
      return heard.mock.calls.length > 0 && (await desktop.readText()).text === "";
    });
    heard.mockClear();
    await desktop.keyDown("shift", "grave");
    await desktop.keyUp("grave", "shift");
    await waitFor("the key", async () => (await desktop.readText()).text === "~");
    expect(heard).not.toHaveBeenCalled();
  } finally {
    vi.unstubAllEnvs();
    await desktop.stop();
  }
});

test("windows and the screen are found with their pictures", async () => {
  const desktop = await startDesktop();
  vi.stubEnv("DISPLAY", desktop.env.DISPLAY);
  try {
    const thumbnailSize = { width: 640, height: 640 };
    const sources = await desktopCapturer.getSources({
      types: ["window", "screen"],
      thumbnailSize,
      fetchWindowIcons: true,
    });
    const seen = sources.map(({ id, name, thumbnail, appIcon }) => [
      id.replace(/\d+/, "N"),
      name,
      thumbnail.getSize(),
      appIcon?.getSize(),
    ]);
    expect(seen).toEqual([
      ["screen:N:0", "Entire Screen", { width: 640, height: 400 }, undefined],
      ["window:N:0", "Letter to Robin", { width: 640, height: 384 }, { width: 16, height: 16 }],
    ]);
    const [bare] = await desktopCapturer.getSources({
      types: ["window"],
      thumbnailSize: { width: 0, height: 0 },
    });
    expect(bare?.thumbnail.isEmpty()).toBe(true);
  } finally {
    vi.unstubAllEnvs();
    await desktop.stop();
  }
});

test("a page learns whether its window is seen and has the focus", async () => {
  const id = ids.get("two") ?? 0;
  await inPage(
    "two",
    `globalThis.seen = [];
    document.addEventListener("visibilitychange", () => seen.push(document.visibilityState));
    for (const type of ["focus", "blur"]) {
      addEventListener(type, (event) => event.target === window && seen.push(type));
    }`,
  );
  expect(await inPage("two", "document.hasFocus()")).toBe(false);
  await run.shell.showWindow(id);
  await run.shell.minimizeWindow(id);
  await run.shell.restoreWindow(id);
  await run.shell.hideWindow(id);
  await waitFor("the page to know", async () => {
    return (await inPage("two", "seen.join()")) === "focus,hidden,blur,visible,hidden";
  });
  expect(await inPage("two", "document.hidden && !document.hasFocus()")).toBe(true);
});

test("keys reach a page by their place on the keyboard", async () => {
  const id = ids.get("three") ?? 0;
  await run.shell.click(id, "input");
  await inPage(
    "three",
    `globalThis.keys = [];
    for (const type of ["keydown", "keyup"]) addEventListener(type, (event) => {
      keys.push([type, event.code, event.key, event.ctrlKey, event.location].join(" "));
    })`,
  );
  const strike = async (...codes: string[]) => {
    for (const code of codes) await run.shell.keyDown(id, code);
    for (const code of codes.reverse()) await run.shell.keyUp(id, code);
  };
  await strike("ControlRight", "KeyB");
  expect(await inPage("three", "keys")).toEqual([
    "keydown ControlRight Control true 2",
    "keydown KeyB b true 0",
    "keyup KeyB b true 0",
    "keyup ControlRight Control false 2",
  ]);
  await strike("KeyO");
  await strike("ShiftLeft", "Digit1");
  expect(await inPage("three", "document.activeElement.value")).toBe("o!");
  await strike("Tab");
  expect(await inPage("three", "document.activeElement.tagName")).toBe("BODY");
});

test("a page that hangs is noticed once it leaves a key unanswered", async () => {
  await inPage(
    "five",
    "void setTimeout((end) => { while (Date.now() < end); }, 0, Date.now() + 6500)",
  );
  await run.shell.keyDown(ids.get("five") ?? 0, "Escape");
  expect(events("five").map(({ what }) => what)).toEqual(
    expect.arrayContaining(["unresponsive", "responsive"]),
  );
});

test("a crashed page is reported, and works again after its reload", async () => {
  await run.shell.crash(ids.get("four") ?? 0);
  expect(await waitForEvent("render-process-gone", "four")).toMatchObject({ reason: "crashed" });
  await waitForEvent("did-finish-load", "four", 2);
  expect(await inPage("four", "api.echo(1)")).toMatchObject({ args: [1], fromMainFrame: true });
});

test("a second start hands over to the first and ends", async () => {
  const second = startShell(FIXTURE, { home: run.home, args: ["--from-second"] });
  expect(await second.exited).toBe(0);
  expect(second.lines.some((line) => line.includes("no-lock"))).toBe(true);
  expect(await waitForEvent("second-instance")).toMatchObject({ last: "--from-second" });
});

test("what a page stores outlives the application", async () => {
  const home = mkdtempSync(join(tmpdir(), "tovrin-test-"));
  const starts = [`localStorage.setItem("seen", "yes")`, `localStorage.getItem("seen")`];
  const answers: unknown[] = [];
  for (const code of starts) {
    const started = startShell(FIXTURE, { home });
    await started.waitForLine('"loaded","name":"one"');
    answers.push(await started.shell.evaluate(1, code));
    await started.stop();
  }
  rmSync(home, { recursive: true, force: true });
  expect(answers[1]).toBe("yes");
});

test("a page that refuses to go keeps its window, and calls the quit off", async () => {
  const id = ids.get("three") ?? 0;
  await inPage(
    "three",
    `globalThis.refuse = (event) => event.preventDefault();
    addEventListener("beforeunload", refuse)`,
  );
  await run.shell.closeWindow(id);
  await waitForEvent("will-prevent-unload", "three");
  await run.shell.reloadWindow(id);
  await waitForEvent("did-fail-load", "three");
  expect(await inPage("three", "typeof refuse")).toBe("function");

  await run.shell.quit();
  await waitForEvent("will-prevent-unload", "three", 3);
  await waitFor("the other windows to close", async () => {
    return (await run.shell.windows()).map(({ title }) => title).join() === "three";
  });
  expect(events().map(({ what }) => what)).not.toContain("will-quit");
});

test("a quit closes every window, and hears each page's last words, before it ends", async () => {
  await inPage(
    "three",
    `removeEventListener("beforeunload", refuse);
    addEventListener("pagehide", () => api.askBack("last words"))`,
  );
  await run.shell.quit();
  expect(await run.exited).toBe(0);
  const order = events().map(({ what }) => what);
  expect(order.slice(order.lastIndexOf("before-quit"))).toEqual([
    "before-quit",
    "close",
    "last words",
    "destroyed",
    "closed",
    "will-quit",
    "quit",
  ]);
  expect(order).not.toContain("window-all-closed");
});

test.each(["SIGKILL", "SIGTERM"] as const)("%s leaves no browser behind", async (signal) => {
  const doomed = startShell(FIXTURE);
  await doomed.waitForLine('"did-start-loading"');
  doomed.process.kill(signal);
  await doomed.exited;
  await doomed.stop();
});
