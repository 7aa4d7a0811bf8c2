import { createHash } from "node:crypto";
import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "electron-vite";
import { loadEnv, type Plugin } from "vite";
import { RENDERER_SURFACES, SURFACE_PAGES } from "./src/shared/ipc/surface-pages.ts";

const ROOT = import.meta.dirname;
const APP_FOLDER = join(ROOT, "out/app");
/** Only a build that has an analytics project has this file. */
const ANALYTICS_CONFIG = "analytics-build-config.generated.json";

/** The application's root folder holds its manifest and assets beside the code. */
function applicationFolder(): Plugin {
  return {
    name: "tovrin:application-folder",
    apply: "build",
    closeBundle() {
      const { name, productName, version, type, dependencies } = JSON.parse(
        readFileSync(join(ROOT, "package.json"), "utf8"),
      );
      const main = "./src/main/main.js";
      // Whoever packs the folder installs what the controller loads beside its own code.
      const manifest = { name, productName, version, type, main, dependencies };
      mkdirSync(APP_FOLDER, { recursive: true });
      writeFileSync(join(APP_FOLDER, "package.json"), `${JSON.stringify(manifest, null, 2)}\n`);
      const analyticsConfig = join(ROOT, "src/main/telemetry", ANALYTICS_CONFIG);
      if (existsSync(analyticsConfig)) {
        cpSync(analyticsConfig, join(APP_FOLDER, "src/main", ANALYTICS_CONFIG));
      }
      if (existsSync(join(ROOT, "assets"))) {
        cpSync(join(ROOT, "assets"), join(APP_FOLDER, "assets"), { recursive: true });
      }
    },
  };
}

const COMMON_POLICY: Readonly<Record<string, string>> = {
  "default-src": "'none'",
  "script-src": "'self'",
  // The component kit puts its style elements into the page at run time.
  "style-src": "'self' 'unsafe-inline'",
  "font-src": "'self' data:",
  "img-src": "'self' data: blob:",
  "media-src": "'self' data: blob:",
  // Pages ask the controller for everything. Under file: addresses "'self'" is every file there is.
  "connect-src": "'none'",
  "base-uri": "'none'",
  "form-action": "'none'",
};

/** The film of the guide and its captions; without settings, from a service on this machine. */
function findMediaOrigins(): string {
  const { MAIN_VITE_WEB_BASE_URL: web, RENDERER_VITE_MEDIA_BASE_URL: media } = loadEnv(
    "production",
    ROOT,
    ["MAIN_VITE_", "RENDERER_VITE_"],
  );
  if (!web) return "http://127.0.0.1:*";
  return [web, media || web].map((address) => new URL(address).origin).join(" ");
}

const PAGE_POLICY: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  main: { "media-src": `${COMMON_POLICY["media-src"]} ${findMediaOrigins()}` },
  // The recorder loads its audio processor from an in-memory address.
  engine: {
    "script-src": "'self' blob:",
    "worker-src": "'self' blob:",
  },
};

/** Inline scripts are admitted by their hash, so that no page needs "unsafe-inline" for scripts. */
function contentPolicy(): Plugin {
  return {
    name: "tovrin:content-policy",
    transformIndexHtml: {
      order: "post",
      handler(html, { path, server }) {
        const policy = { ...COMMON_POLICY, ...PAGE_POLICY[basename(path, ".html")] };
        // The development server tells its pages of changes.
        if (server) policy["connect-src"] = "'self'";
        const hashes = [...html.matchAll(/<script(?![^>]*\ssrc=)[^>]*>([\s\S]*?)<\/script>/g)].map(
          ([, source = ""]) => `'sha256-${createHash("sha256").update(source).digest("base64")}'`,
        );
        policy["script-src"] = [policy["script-src"], ...hashes].join(" ");
        const content = Object.entries(policy)
          .map(([directive, sources]) => `${directive} ${sources}`)
          .join("; ");
        return [
          {
            tag: "meta",
            attrs: { "http-equiv": "Content-Security-Policy", content },
            injectTo: "head-prepend",
          },
        ];
      },
    },
  };
}

export default defineConfig({
  main: {
    // The page's link to the film opens only when the controller knows its address too.
    envPrefix: ["MAIN_VITE_", "RENDERER_VITE_MEDIA_BASE_URL"],
    plugins: [applicationFolder()],
    build: {
      outDir: join(APP_FOLDER, "src/main"),
      emptyOutDir: true,
      sourcemap: true,
      rolldownOptions: {
        input: { main: join(ROOT, "src/main/main.ts") },
        output: { entryFileNames: "[name].js", chunkFileNames: "chunks/[name]-[hash].js" },
      },
    },
  },
  preload: {
    build: {
      outDir: join(APP_FOLDER, "src/preload"),
      emptyOutDir: true,
      // A sandboxed bridge script can load nothing beside itself.
      externalizeDeps: false,
      lib: {
        entry: join(ROOT, "src/preload/bridge.ts"),
        formats: ["cjs"],
        fileName: () => "bridge.cjs",
      },
    },
  },
  renderer: {
    root: ROOT,
    publicDir: false,
    plugins: [react(), tailwindcss(), contentPolicy()],
    build: {
      outDir: join(APP_FOLDER, "renderer-dist"),
      emptyOutDir: true,
      sourcemap: true,
      minify: true,
      rolldownOptions: {
        input: Object.fromEntries(
          RENDERER_SURFACES.map((surface) => [surface, join(ROOT, SURFACE_PAGES[surface])]),
        ),
      },
    },
  },
});
