/** As long as an id, so that replacing it keeps the source map valid. */
const PLACEHOLDER = "debug-id-of-this-bundle-is-put-here-";

/**
 * The crash client reads a bundle's address from a stack trace. This one is written by hand: for a
 * real one the engine would parse the whole bundle a second time, which would delay every start.
 */
const STACK_OF_BUNDLE = '"Error\\n    at " + import.meta.url + ":1:1"';

const REGISTRATION = `(globalThis._sentryDebugIds ??= {})[${STACK_OF_BUNDLE}] = "${PLACEHOLDER}";`;

/**
 * Gives each bundle and its source map a debug id, and makes a module register that id with the
 * crash client when it loads. Bridge scripts are skipped: their context has no crash client.
 * @type {import("rolldown").Plugin}
 */
export const debugIds = {
  name: "debug-ids",
  outputOptions: (options) => ({
    ...options,
    sourcemapDebugIds: true,
    // The bundler's own helpers have no source map, and so no id.
    banner: ({ name }) =>
      options.format === "iife" || name === "rolldown-runtime" ? "" : REGISTRATION,
  }),
  generateBundle(_options, files) {
    for (const file of Object.values(files)) {
      if (file.type !== "chunk") continue;
      const id = /^\/\/# debugId=([\da-f-]{36})$/m.exec(file.code)?.[1];
      if (id) file.code = file.code.replace(PLACEHOLDER, id);
    }
  },
};
