import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { extname, join } from "node:path";
import { type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { build, type UserConfig } from "vite";
import config from "../electron.vite.config.ts";
import { type RendererSurface, SURFACE_PAGES } from "../src/shared/ipc/surface-pages.ts";

const ORIGIN = "http://main-page.test";

type Call = [member: string, ...args: unknown[]];

declare global {
  var script: {
    /** What each request is answered at once; a function, set by the test, gets its arguments. */
    answers: Record<string, unknown>;
    /** Requests without an answer wait here, in their order, to be settled by the test. */
    waiting: Record<string, ((answer: unknown) => void)[]>;
    calls: Call[];
    send(member: string, payload: unknown): void;
  };
}

/** Runs in the page before anything else, in place of the bridge. */
function installScriptedBridge({
  platform,
  answers,
  storage,
}: Required<Pick<OpenOptions, "answers" | "platform" | "storage">>): void {
  for (const [key, text] of Object.entries(storage)) localStorage.setItem(key, text);
  const listeners = new Map<string, ((payload: unknown) => void)[]>();
  const calls: Call[] = [];
  globalThis.script = {
    answers,
    waiting: {},
    calls,
    send(member, payload) {
      for (const listener of listeners.get(member) ?? []) listener(payload);
    },
  };
  const use =
    (member: string) =>
    (...args: unknown[]) => {
      if (/^on[A-Z]/.test(member)) {
        const [listener] = args as [(payload: unknown) => void];
        listeners.set(member, [...(listeners.get(member) ?? []), listener]);
        return () => {};
      }
      calls.push([member, ...args]);
      const { answers, waiting } = globalThis.script;
      const answer = answers[member];
      if (typeof answer === "function") return Promise.resolve(answer(...args));
      if (member in answers) return Promise.resolve(answer);
      return new Promise((settle) => {
        waiting[member] = [...(waiting[member] ?? []), settle];
      });
    };
  globalThis.api = new Proxy({} as typeof globalThis.api, {
    get: (_target, member) => (member === "platform" ? platform : use(String(member))),
  });
}

/** Settles one of the requests that wait, counted from 0. */
export const answerRequest = (page: Page, member: string, index: number, answer: unknown) =>
  page.evaluate(([name, at, value]) => script.waiting[name]?.[at]?.(value), [
    member,
    index,
    answer,
  ] as const);

export interface OpenOptions {
  answers: Record<string, unknown>;
  platform?: string;
  /** What the page remembers from an earlier time: by default that the walkthrough is over. */
  storage?: Record<string, string>;
  context?: BrowserContextOptions;
  date?: Date;
  /** The page's code arrives only when this settles. */
  codeArrives?: Promise<void>;
}

export const createMainPageStage = () => createPageStage("main");

/** Builds a page and opens it in Chromium on a bridge that answers from a table. */
export async function createPageStage(surface: RendererSurface) {
  const folder = await mkdtemp(join(tmpdir(), "main-page-"));
  const { renderer } = config as { renderer: UserConfig };
  // The test runner's own mode would bring the development build of React.
  process.env.NODE_ENV = "production";
  await build({
    ...renderer,
    configFile: false,
    base: "./",
    logLevel: "warn",
    build: {
      ...renderer.build,
      outDir: folder,
      rolldownOptions: { input: join(import.meta.dirname, "..", SURFACE_PAGES[surface]) },
    },
  });
  const browser = await chromium.launch({
    executablePath: process.env.CHROMIUM_PATH ?? "/usr/bin/chromium",
    args: ["--no-sandbox"],
  });

  return {
    async open({
      answers,
      platform = "linux",
      storage = { "tovrin.signedInOnboarding.status": "completed" },
      context,
      date,
      codeArrives,
    }: OpenOptions): Promise<Page> {
      const page = await browser.newPage({ viewport: { width: 960, height: 700 }, ...context });
      if (date) await page.clock.setFixedTime(date);
      await page.addInitScript(installScriptedBridge, { platform, answers, storage });
      await page.route(`${ORIGIN}/**`, async (route) => {
        const { pathname } = new URL(route.request().url());
        if (extname(pathname) === ".js") await codeArrives;
        await route.fulfill({ path: join(folder, pathname) });
      });
      await page.goto(`${ORIGIN}/${SURFACE_PAGES[surface]}`, { waitUntil: "commit" });
      return page;
    },
    async close(): Promise<void> {
      await browser.close();
      await rm(folder, { recursive: true, force: true });
    },
  };
}
