/**
 * The shell's interface for bridge scripts. A bridge script runs in an isolated context before the
 * scripts of its page, at every load, and is the only code of the page that can reach the main
 * process. Nothing here works outside a bridge script.
 */

/** The page's end of the messages between it and the main process. */
export interface PageEndpoint {
  /** Calls the main process's handler of a channel, and settles with its result or error. */
  invoke(channel: string, ...values: unknown[]): Promise<unknown>;
  /** Resolves with false when the value was lost on its way. */
  send(channel: string, value: unknown): Promise<boolean>;
  addListener(channel: string, listener: (value: unknown) => void): void;
  removeListener(channel: string, listener: (value: unknown) => void): void;
}

/** What the shell defines in a bridge context before the bridge script runs. */
export interface BridgeContext {
  endpoint: PageEndpoint;
  exposeGlobal(name: string, value: object): void;
  pathForFile(file: File): Promise<string>;
}

declare global {
  var kyrBridgeContext: BridgeContext | undefined;
}

/** The endpoint of this page. */
export function pageEndpoint(): PageEndpoint {
  return context().endpoint;
}

/**
 * Defines a global in the page. Its functions run in the bridge context, and may be synchronous or
 * return promises. Arguments, results and errors are copied; a function among them stays callable
 * from the other side. An error keeps its name, message and own fields. A large `Uint8Array` of the
 * page's reaches the bridge script as a `Blob`, to be sent on: the main process gets its bytes.
 */
export function exposeGlobal(name: string, value: object): void {
  context().exposeGlobal(name, value);
}

/**
 * The absolute path of a file that the person dropped on the page or picked in it; "" when there is
 * no file on disk behind the object.
 */
export function pathForFile(file: File): Promise<string> {
  return context().pathForFile(file);
}

/**
 * Whether the window's buttons lie over the page, which then has to leave room for them. This shell
 * keeps the title bar on every system.
 */
export const INLINE_TITLE_BAR = false;

function context(): BridgeContext {
  const found = globalThis.kyrBridgeContext;
  if (!found) throw new Error("Only a bridge script has the shell's endpoint.");
  return found;
}
