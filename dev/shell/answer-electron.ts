import { registerHooks } from "node:module";

const STAND_IN = new URL("./electron.ts", import.meta.url).href;

/** For `node --import`: whoever asks for "electron" gets the stand-in. */
registerHooks({
  resolve(specifier, context, next) {
    if (specifier === "electron" || specifier === "electron/main") {
      return { url: STAND_IN, format: "module-typescript", shortCircuit: true };
    }
    return next(specifier, context);
  },
});
