// Runs in the page's bridge context, where the shell has put what `page-endpoint.ts` wraps.
const bridge = /** @type {import("../page-endpoint.ts").BridgeContext} */ (
  globalThis.kyrBridgeContext
);
bridge.exposeGlobal("demo", {
  /** @param {string} name */
  call: (name) => bridge.endpoint.invoke("demo", name),
  /** @param {(text: unknown) => void} listener */
  onGreeting: (listener) => bridge.endpoint.addListener("greeting", listener),
  pathForFile: bridge.pathForFile,
});
