import { fetchTransfer } from "../page-scripts/fetch-transfer.ts";
import { callText } from "../page-scripts/script-text.ts";
import { createDecoder, createEncoder } from "../page-scripts/value-coding.ts";
import { createValuePacking } from "../page-scripts/value-packing.ts";
import { TRANSFER_PATH } from "./addresses.ts";
import type { DevToolsSession } from "./devtools.ts";
import type { SizeLimits, Transfers } from "./transfers.ts";

/** The page fetches scripts longer than this, which is many times faster than DevTools. */
const LONGEST_SCRIPT = 262_144;

const decode = createDecoder();
const packing = createValuePacking();

/** Where a script runs, and how much it may return. */
export interface ScriptContext {
  session: DevToolsSession;
  /** Without one the script runs in the page context of the target's root frame. */
  uniqueContextId?: string;
  limits: SizeLimits;
}

/** What a script led to: its value, or what it threw. */
type Outcome = { value: unknown } | { failure: Pick<Error, "name" | "message" | "stack"> };

/** Runs a script in a page and returns a copy of its value. With bytes, it is a function of them. */
export async function runScript(
  context: ScriptContext,
  source: string,
  transfers: Transfers,
  bytes?: Uint8Array,
): Promise<unknown> {
  const script =
    source.length > LONGEST_SCRIPT
      ? { sourceStash: await stash(context, Buffer.from(source), transfers) }
      : { source };
  const argument = bytes && { argumentStash: await stash(context, bytes, transfers) };
  const token = crypto.randomUUID();
  const upload = transfers.receive(token, context.limits.total);
  // It is awaited only when the page says that it uploaded the outcome.
  upload.catch(() => {});
  const call = callText(runInPage, {
    ...script,
    ...argument,
    uploadPath: TRANSFER_PATH + token,
    createEncoder,
    createValuePacking,
  });
  const text = await evaluate(context, call).finally(() => transfers.withdraw(token));
  const coded =
    typeof text === "string"
      ? packing.fromText(text)
      : packing.fromBody(await upload, context.limits.text);
  const outcome = decode(coded) as Outcome;
  if ("value" in outcome) return outcome.value;
  const { name, message, stack } = outcome.failure;
  throw Object.assign(
    new Error(message),
    { name: String(name) },
    stack && { stack: String(stack) },
  );
}

/** Has the page fetch bytes into a global, and returns the name of that global. */
async function stash(context: ScriptContext, bytes: Uint8Array, transfers: Transfers) {
  const token = transfers.offer([bytes]);
  const stashName = `kyrScript-${token}`;
  const call = callText(stashInPage, { path: TRANSFER_PATH + token, stashName, fetchTransfer });
  await evaluate(context, call).finally(() => transfers.withdraw(token));
  return stashName;
}

async function evaluate({ session, uniqueContextId }: ScriptContext, expression: string) {
  const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
    expression,
    uniqueContextId,
    awaitPromise: true,
  });
  if (exceptionDetails) throw new Error(result.description ?? exceptionDetails.text);
  return result.value as unknown;
}

interface StashOptions {
  path: string;
  stashName: string;
  fetchTransfer: typeof fetchTransfer;
}

/** Runs in the page. */
async function stashInPage({ path, stashName, fetchTransfer }: StashOptions): Promise<void> {
  Reflect.set(globalThis, stashName, await fetchTransfer(location.origin + path));
}

interface RunOptions {
  source?: string;
  sourceStash?: string;
  argumentStash?: string;
  uploadPath: string;
  createEncoder: typeof createEncoder;
  createValuePacking: typeof createValuePacking;
}

/** Runs in the page. Returns the coded outcome as text, or null after uploading a large one. */
async function runInPage(options: RunOptions): Promise<string | null> {
  const [stashedSource, bytes] = [options.sourceStash, options.argumentStash].map((name = "") => {
    const stashed: Uint8Array | undefined = Reflect.get(globalThis, name);
    Reflect.deleteProperty(globalThis, name);
    return stashed;
  });
  const source = options.source ?? new TextDecoder().decode(stashedSource);
  const encode = options.createEncoder();
  let coded: ReturnType<typeof encode>;
  try {
    // DevTools lifts a content policy's ban on `eval`, but only until the first `await`.
    const value = Reflect.get(globalThis, "eval")(source);
    coded = encode({ value: await (options.argumentStash ? value(bytes) : value) });
  } catch (thrown) {
    const { name = "Error", message = thrown, stack = "" } = Object(thrown);
    coded = encode({
      failure: { name: String(name), message: String(message), stack: String(stack) },
    });
  }
  const { toText, toBody } = options.createValuePacking();
  const text = toText(coded);
  if (text !== undefined) return text;
  const body = new Blob(toBody(coded));
  // The main process reports a failed upload, with a better reason than the page has.
  await fetch(location.origin + options.uploadPath, { method: "POST", body }).catch(() => {});
  return null;
}
