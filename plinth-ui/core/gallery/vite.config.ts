import { defineConfig } from "vite";
import { pagePlugins } from "../../../scripts/page-plugins.ts";

/** The gallery is a site of its own, for the people who build with the design system. */
export default defineConfig({
  root: import.meta.dirname,
  plugins: pagePlugins(),
  // Built by a test, the library would render all items of a virtualized list without this.
  define: { "process.env.VIRT_ON": "true" },
  build: {
    outDir: "../../../out/gallery",
    emptyOutDir: true,
    rolldownOptions: {
      input: ["index.html", "stage.html"].map((page) => `${import.meta.dirname}/${page}`),
    },
  },
});
