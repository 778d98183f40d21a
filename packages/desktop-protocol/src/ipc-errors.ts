import type { IpcErrorCode, IpcErrorPayload } from "./ipc.ts";

/** Marks an error as the refusal of a path outside the job's folders. Never leaves the process. */
const OUTSIDE_WORKSPACE = Symbol("kyr.ipc.outsideWorkspace");

/** Marks the error and returns it, so that it can be thrown in one step. */
export function markOutsideWorkspace<E extends object>(error: E): E {
  return Object.assign(error, { [OUTSIDE_WORKSPACE]: true });
}

export function isOutsideWorkspace(value: unknown): boolean {
  return isObject(value) && Reflect.get(value, OUTSIDE_WORKSPACE) === true;
}

const CODES: ReadonlyMap<unknown, IpcErrorCode> = new Map([
  ["ENOENT", "not-found"],
  ["EACCES", "permission-denied"],
  ["EPERM", "permission-denied"],
  ["EISDIR", "wrong-kind"],
  ["ENOTDIR", "wrong-kind"],
]);

/** What kind of failure a thrown value is. */
function classify(value: unknown): IpcErrorCode {
  if (isOutsideWorkspace(value)) return "outside-workspace";
  return (isObject(value) && CODES.get(Reflect.get(value, "code"))) || "unknown";
}

/** A thrown value as it goes to the page. */
export function serializeIpcError(value: unknown, method?: string): IpcErrorPayload {
  const path = isObject(value) ? Reflect.get(value, "path") : undefined;
  return {
    code: classify(value),
    message: messageOf(value),
    ...(typeof path === "string" && { path }),
    ...(method !== undefined && { method }),
  };
}

function messageOf(value: unknown): string {
  if (value instanceof Error) return value.message;
  // `String` throws for an object without a prototype.
  return isObject(value) && !("toString" in value) ? "[object Object]" : String(value);
}

function isObject(value: unknown): value is object {
  return typeof value === "object" && value !== null;
}

/** A failed desktop call, as the page sees it. */
export class IpcError extends Error {
  override readonly name = "IpcError";
  readonly code: IpcErrorCode;
  declare readonly path?: string;
  declare readonly method?: string;

  constructor({ code, message, path, method }: IpcErrorPayload) {
    super(message);
    this.code = code;
    if (path !== undefined) this.path = path;
    if (method !== undefined) this.method = method;
  }

  /** The bridge hands the page a copy of the error, which counts as one too. */
  static override [Symbol.hasInstance](value: unknown): value is IpcError {
    return value instanceof Error && value.name === "IpcError";
  }
}
