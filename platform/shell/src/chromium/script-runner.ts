import type { Protocol } from "devtools-protocol/types/protocol.js";
import { callText } from "../page-scripts/script-text.ts";
import { createValueCoding } from "../page-scripts/value-coding.ts";
import { TRANSFER_PATH } from "./addresses.ts";
import type { DevToolsSession } from "./devtools.ts";
import type { Transfers } from "./transfers.ts";

/** Scripts longer than this are fetched by the page, which is many times faster. */
const LONGEST_SCRIPT = 262_144;

const coding = createValueCoding();

/** Runs a script in one context of a page and gives its value, copied whole. */
export async function runScript(
  session: DevToolsSession,
  uniqueContextId: string | undefined,
  source: string,
  transfers: Transfers,
): Promise<unknown> {
  const expression =
    source.length > LONGEST_SCRIPT
      ? await fetchedScript(session, uniqueContextId, source, transfers)
      : source;
  const outcome = await session.send("Runtime.evaluate", {
    expression,
    uniqueContextId,
    awaitPromise: true,
  });
  if (outcome.exceptionDetails) throw await errorOf(session, outcome.exceptionDetails);
  return await copyOf(session, outcome.result, transfers);
}

/** Lets the page fetch the source, and gives a short script that runs it. */
async function fetchedScript(
  session: DevToolsSession,
  uniqueContextId: string | undefined,
  source: string,
  transfers: Transfers,
): Promise<string> {
  const token = transfers.offer([Buffer.from(source)]);
  const place = `globalThis[${JSON.stringify(`kyrScript-${token}`)}]`;
  await session.send("Runtime.evaluate", {
    expression: `fetch("${TRANSFER_PATH}${token}").then((answer) => answer.text()).then((text) => { ${place} = text; })`,
    uniqueContextId,
    awaitPromise: true,
  });
  return `(0, eval)((() => { const text = ${place}; delete ${place}; return text; })())`;
}

async function copyOf(
  session: DevToolsSession,
  result: Protocol.Runtime.RemoteObject,
  transfers: Transfers,
): Promise<unknown> {
  if (result.type === "undefined") return undefined;
  if (result.unserializableValue) return Number(result.unserializableValue);
  if (!result.objectId) return result.value;
  const { objectId } = result;
  const token = crypto.randomUUID();
  const body = transfers.receive(token);
  try {
    const coded = await session.send("Runtime.callFunctionOn", {
      objectId,
      functionDeclaration: `function (uploadPath) { return ${callText(createSender, { createValueCoding })}(this, uploadPath); }`,
      arguments: [{ value: TRANSFER_PATH + token }],
      awaitPromise: true,
      returnByValue: true,
    });
    if (coded.exceptionDetails) throw await errorOf(session, coded.exceptionDetails);
    const text: string | null = coded.result.value;
    return coding.decode(text === null ? coding.fromBody((await body)!) : coding.fromText(text));
  } finally {
    transfers.withdraw(token);
    session.post("Runtime.releaseObject", { objectId });
  }
}

/** Runs in the page: gives a function that writes a value as text, or else uploads it. */
function createSender(options: { createValueCoding: typeof createValueCoding }) {
  const pageCoding = options.createValueCoding();
  return async (value: unknown, uploadPath: string): Promise<string | null> => {
    const coded = pageCoding.encode(value);
    const text = pageCoding.toText(coded);
    if (text !== undefined) return text;
    await fetch(uploadPath, { method: "POST", body: new Blob(pageCoding.toBody(coded)) });
    return null;
  };
}

/** What the page threw, as an error of this process. */
async function errorOf(
  session: DevToolsSession,
  details: Protocol.Runtime.ExceptionDetails,
): Promise<Error> {
  const { exception } = details;
  if (!exception?.objectId) return new Error(String(exception?.value ?? details.text));
  const { result } = await session.send("Runtime.callFunctionOn", {
    objectId: exception.objectId,
    functionDeclaration:
      "function () { return { name: String(this.name ?? 'Error'), message: String(this.message ?? this), stack: String(this.stack ?? '') }; }",
    returnByValue: true,
  });
  session.post("Runtime.releaseObject", { objectId: exception.objectId });
  const { name, message, stack } = result.value as { name: string; message: string; stack: string };
  const error = new Error(message);
  error.name = name;
  if (stack) error.stack = stack;
  return error;
}
