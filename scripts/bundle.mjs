import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { debugIds } from "./debug-ids.mjs";
import { ROOT } from "./files.mjs";

/**
 * The settings that are fixed when the app is built, as code by the expression that it replaces. A
 * worker that reads untrusted files gets no environment to read them from.
 */
export const BUILD_SETTINGS = Object.fromEntries(
  [
    "TESSARY_RUNTIME_DOWNLOADS_URL",
    "TESSARY_RUNTIME_PACKAGE_BYTES",
    "TESSARY_RUNTIME_PACKAGE_SHA256",
  ]
    .filter((name) => process.env[name])
    .map((name) => [`process.env.${name}`, JSON.stringify(process.env[name])]),
);

/**
 * Bundles a module, named from the root. Returns the files that the bundle was made of.
 * @param {string} input
 * @param {"node" | "browser"} platform
 * @param {import("rolldown").OutputOptions} output
 */
export async function bundle(input, platform, output) {
  const { build } = await import("rolldown");
  const modules = moduleCollector();
  await build({
    input: join(ROOT, input),
    platform,
    output: { ...output, sourcemap: true },
    transform: { define: BUILD_SETTINGS },
    plugins: [modules.plugin, textImports, lazyHttpExports, debugIds],
    onLog(level, log, handle) {
      // As a mere warning, an unresolved import would only fail when the app starts.
      handle(log.code === "UNRESOLVED_IMPORT" ? "error" : level, log);
    },
  });
  return modules.files;
}

/**
 * Lets a module import a file's text as `name?raw`, as it can in pages and tests.
 * @type {import("rolldown").Plugin}
 */
const textImports = {
  name: "text-imports",
  load: {
    filter: { id: /\?raw$/ },
    handler: async (id) => ({
      code: await readFile(id.replace(/\?raw$/, ""), "utf8"),
      moduleType: "text",
    }),
  },
};

/**
 * Loads `node:http` as `require` does. An import reads all its exports, and the getter of `WebSocket`
 * loads Node's whole fetch library, which would delay every start.
 * @type {import("rolldown").Plugin}
 */
const lazyHttpExports = {
  name: "lazy-http-exports",
  resolveId: { filter: { id: /^node:http$/ }, handler: () => "\0http.cjs" },
  load: {
    filter: { id: /^\0http\.cjs$/ },
    handler: () => 'module.exports = process.getBuiltinModule("node:http");',
  },
};

/** Notes the files that a bundle is made of. */
export function moduleCollector() {
  /** @type {string[]} */
  const files = [];
  /** @type {import("rolldown").Plugin} */
  const plugin = {
    name: "module-collector",
    buildEnd() {
      for (const id of this.getModuleIds()) files.push(id.replace(/\?.*/, ""));
    },
  };
  return { files, plugin };
}
