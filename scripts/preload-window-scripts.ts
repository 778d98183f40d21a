import type { Plugin, Rolldown } from "vite";

/** What `main.ts` imports for the main window. */
const WINDOW_MODULES = /\/src\/renderer\/(?:app|render-page)\.tsx$/;

/**
 * Lets the main window's page fetch its scripts at once. They would otherwise wait for the entry, which
 * decides by the page's query what to load.
 */
export const preloadWindowScripts: Plugin = {
  name: "preload-window-scripts",
  transformIndexHtml: {
    order: "post",
    handler(_html, { bundle }) {
      // The development server has none.
      if (!bundle) return [];
      const addresses = JSON.stringify(windowScripts(bundle).map((file) => `./${file}`));
      const children = `if (!location.search) for (const href of ${addresses})
  document.head.append(Object.assign(document.createElement("link"), { rel: "modulepreload", crossOrigin: "", href }));`;
      return [{ tag: "script", children, injectTo: "head-prepend" }];
    },
  },
};

/** The files of those modules and of everything that they import. */
function windowScripts(bundle: Rolldown.OutputBundle): string[] {
  const files = new Set<string>();
  const add = (file: string) => {
    const chunk = bundle[file];
    if (chunk?.type !== "chunk" || files.has(file)) return;
    files.add(file);
    chunk.imports.forEach(add);
  };
  for (const chunk of Object.values(bundle))
    if (chunk.type === "chunk" && WINDOW_MODULES.test(chunk.facadeModuleId ?? ""))
      add(chunk.fileName);
  if (files.size === 0) throw new Error("The main window's modules were not found.");
  return [...files];
}
