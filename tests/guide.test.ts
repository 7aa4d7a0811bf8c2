import { expect, it, onTestFinished } from "vitest";
import { startDevCloud } from "../dev/cloud/server.ts";
import { signIn } from "./harness/dictation.ts";
import { waitFor } from "./harness/start-shell.ts";
import { startTovrin } from "./harness/start-tovrin.ts";

it("plays the film with its captions, opens the help center, and no other address", async () => {
  const cloud = await startDevCloud({ port: 0 });
  const tovrin = startTovrin({
    env: { TOVRIN_CLOUD_BASE_URL: cloud.baseUrl, SHELL_EXTERNAL_LINKS: "record" },
  });
  onTestFinished(async () => {
    await tovrin.stop();
    await cloud.stop();
  });
  const click = async (selector: string) =>
    tovrin.shell.click((await tovrin.window("main")).id, selector);
  const inGuide = <Answer>(code: string) =>
    tovrin.inPage<Answer>(
      "main",
      `((guide, film) => ${code})(
        document.querySelector("#view-how-it-works"), document.querySelector("video"))`,
    );

  await tovrin.waitForLine('"stage":"background-auth-completed"');
  await signIn(tovrin);
  await click("nav > button");
  await waitFor("the guide", () => inGuide<boolean>("film !== null"));
  expect(await inGuide("guide.innerText")).toMatch(/Ctrl \+ Win\n.*Ctrl \+ Win \+ C\n/s);
  const isFilm = ({ path }: { path: string }) => path.startsWith("/marketing/");
  expect(cloud.received.requests.some(isFilm)).toBe(false);

  cloud.script.refuseNext({ path: "/marketing/tovrin-demo.mp4", status: 503 });
  await inGuide("void film.play().catch(() => {})");
  const hasFailed = () => inGuide<boolean>(`/couldn't be loaded/.test(guide.innerText)`);
  await waitFor("the failure to be told", hasFailed);
  await click("#view-how-it-works [role=alert] a");
  await waitFor("the film in the browser", async () =>
    (await tovrin.shell.openedAddresses()).includes(`${cloud.baseUrl}/marketing/tovrin-demo.mp4`),
  );
  await click("#view-how-it-works [role=alert] + button");

  await inGuide(`film.play().then(() => {
    film.textTracks[0].mode = "showing";
    film.currentTime = 6;
  })`);
  await waitFor("the caption of the sixth second", () =>
    inGuide<boolean>(`[...(film.textTracks[0].activeCues ?? [])].some(
      (cue) => cue.text === "and the weather will be nice,")`),
  );

  // Its own button asks for the same.
  const enlarged = `film.requestFullscreen().then(() => document.exitFullscreen())
    .then(() => "the whole screen", (error) => error.name)`;
  expect(await inGuide(enlarged)).toBe("the whole screen");

  await tovrin.inPage("main", `void open("https://example.com/")`);
  await inGuide(`guide.querySelector("a").scrollIntoView()`);
  await click("#view-how-it-works a");
  const helpCenter = `${cloud.baseUrl}/help`;
  await waitFor("the help center", async () =>
    (await tovrin.shell.openedAddresses()).includes(helpCenter),
  );
  expect(await tovrin.shell.openedAddresses()).not.toContain("https://example.com/");

  await inGuide("guide.scrollTo(0, 0)");
  await click("#view-how-it-works header button");
  await waitFor("the film to be gone", () => inGuide<boolean>("film === null"));
});
