import { resolve } from "node:path";
import { defineConfig } from "vite";
import { debugIds } from "./scripts/debug-ids.mjs";
import { pagePlugins } from "./scripts/page-plugins.ts";
import { preloadWindowScripts } from "./scripts/preload-window-scripts.ts";

/** The app's page: its interface, the chat overlay and the viewer views are all made of it. */
export default defineConfig({
  root: resolve(import.meta.dirname, "src/renderer"),
  base: "./",
  plugins: [pagePlugins(), debugIds, preloadWindowScripts],
  build: {
    outDir: resolve(import.meta.dirname, "out/renderer"),
    emptyOutDir: true,
    target: "esnext",
    sourcemap: true,
    chunkSizeWarningLimit: Number.POSITIVE_INFINITY,
  },
});
