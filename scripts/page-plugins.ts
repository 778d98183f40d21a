import tailwindcss from "@tailwindcss/vite";
import { vanillaExtractPlugin } from "@vanilla-extract/vite-plugin";
import react from "@vitejs/plugin-react";
import type { Plugin, PluginOption } from "vite";
import { gatherStyleLayersPlugin } from "./gather-style-layers.ts";

/** What every page is built with: the app's own pages, the gallery and the component tests. */
export function pagePlugins(): PluginOption[] {
  return [
    react(),
    tailwindcss(),
    vanillaExtractPlugin(),
    gatherStyleLayersPlugin(),
    quickLanguageCheck,
  ];
}

/**
 * Before anything is drawn, React Aria checks whether the tag of the person's language is well-formed. For
 * that it calls a function that first reads the calendars of all languages. This puts one in its place that
 * fails for the same tags, and reads none.
 */
const quickLanguageCheck: Plugin = {
  name: "quick-language-check",
  transform: {
    filter: { id: /\/react-aria\/dist\/private\/i18n\/useDefaultLocale\.mjs$/ },
    handler: (code) => ({
      code: code.replace("Intl.DateTimeFormat.supportedLocalesOf(", "Intl.getCanonicalLocales("),
      map: null,
    }),
  },
};
