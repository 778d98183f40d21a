/** As long as an id, so that replacing it keeps the source map valid. */
const PLACEHOLDER = "debug-id-of-this-bundle-is-put-here-";

/**
 * Gives each bundle and its source map a debug id, and makes the bundle register that id with the
 * crash client when it loads.
 * @type {import("rolldown").Plugin}
 */
export const debugIds = {
  name: "debug-ids",
  outputOptions: (options) => ({ ...options, sourcemapDebugIds: true }),
  // The bundler's own helpers have no source map, and so no id.
  banner: ({ name }) =>
    name === "rolldown-runtime"
      ? ""
      : `(globalThis._sentryDebugIds ??= {})[new Error().stack] = "${PLACEHOLDER}";`,
  generateBundle(_options, files) {
    for (const file of Object.values(files)) {
      if (file.type !== "chunk") continue;
      const id = /^\/\/# debugId=([\da-f-]{36})$/m.exec(file.code)?.[1];
      if (id) file.code = file.code.replace(PLACEHOLDER, id);
    }
  },
};
