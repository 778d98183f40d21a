/**
 * What a bridge script has of the shell. A bridge script runs in a context of its own before the
 * scripts of its page, and again whenever the page is loaded anew; it is the only code of the page
 * that reaches the main process. Nothing here works outside of one.
 */

/** The page's end of the messages between it and the main process. */
export interface PageEndpoint {
  /** Calls the main process's handler of a channel and gives its answer, or its failure. */
  invoke(channel: string, ...values: unknown[]): Promise<unknown>;
  send(channel: string, value: unknown): void;
  addListener(channel: string, listener: (value: unknown) => void): void;
  removeListener(channel: string, listener: (value: unknown) => void): void;
}

/** The shell's side of a bridge context, put there before the bridge script runs. */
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
 * Gives the page a global under this name. Its functions run here when the page calls them, and
 * answer at once or by a promise, as they are written. Arguments, answers and failures are copied;
 * a function among them stays callable from the other side. A failure keeps its name, message and
 * own fields.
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
