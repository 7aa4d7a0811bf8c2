import { registerHooks } from "node:module";

/** What the application takes this machine for: tests let it pose as a Windows one. */
export const platform = (process.env.SHELL_PLATFORM ?? process.platform) as NodeJS.Platform;

/** The application's own code learns the posed platform; Node, and the shell itself, know better. */
export function poseBefore(appUrl: string): void {
  if (platform === process.platform) return;
  registerHooks({
    load(url, context, next) {
      const module = next(url, context);
      if (!url.startsWith(appUrl) || !module.source) return module;
      const source = Buffer.from(module.source as Uint8Array).toString();
      return { ...module, source: source.replaceAll("process.platform", JSON.stringify(platform)) };
    },
  });
}
