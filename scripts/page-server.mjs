import { join } from "node:path";
import { createServer } from "vite";
import { ROOT } from "./files.mjs";

/** Canvas pages and the local services, which the app's own scheme would add to the page's policy. */
const LOCAL_SOURCES = "http://*.localhost http://127.0.0.1:*";

/** Serves the page from its sources, and updates open windows when they change. Returns its address. */
export async function servePage() {
  const server = await createServer({
    configFile: join(ROOT, "vite.config.ts"),
    logLevel: "warn",
    server: { host: "127.0.0.1" },
    plugins: [
      {
        name: "admit-local-sources",
        transformIndexHtml: (html) =>
          html.replace(/\b(?:frame|connect)-src /g, (directive) => `${directive}${LOCAL_SOURCES} `),
      },
    ],
  });
  await server.listen();
  return `${server.resolvedUrls?.local[0]}index.html`;
}
