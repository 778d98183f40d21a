import tailwindcss from "@tailwindcss/vite";
import { vanillaExtractPlugin } from "@vanilla-extract/vite-plugin";
import react from "@vitejs/plugin-react";
import type { PluginOption } from "vite";
import { gatherStyleLayersPlugin } from "./gather-style-layers.ts";

/** What every page is built with: the app's own pages, the gallery and the component tests. */
export function pagePlugins(): PluginOption[] {
  return [react(), tailwindcss(), vanillaExtractPlugin(), gatherStyleLayersPlugin()];
}
