import { describeMismatch } from "./errors.ts";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  type WireEntry,
  type WireOp,
  type WireView,
  wireEntrySchema,
} from "./wire.ts";

/**
 * The changes that an `ops` frame can make to a view. The harness finds them with `viewOps`, the
 * app applies them with `applyViewOps`. A path leads from a document's name through its members and
 * list positions; a streamed reply so costs one "append" for each piece of text, however long the
 * reply and the conversation have become.
 */
type ViewOp =
  /** Add an entry at the end, or put it in the place of the one with its id. */
  | ["entry", entry: WireEntry]
  | ["drop-entry", id: number]
  /** Set a document, or a value inside one. A list can grow by one position. */
  | ["set", path: DocPath, value: JsonValue]
  /** Let a text inside a document grow at its end. */
  | ["append", path: DocPath, text: string]
  /** Drop a document, or a member of an object inside one. */
  | ["unset", path: DocPath];

type DocPath = (string | number)[];

/**
 * The view after these changes, applied in order. The old view stays as it is, and the new one
 * shares every entry, list and document that no change touched. Throws on a change that doesn't fit
 * the view.
 */
export function applyViewOps(view: WireView, ops: readonly WireOp[]): WireView {
  let { entries } = view;
  let docs: JsonValue | undefined = view.docs;
  for (const op of ops) {
    const [name, target, value] = op;
    if (name === "entry") entries = withEntry(entries, entryOf(target));
    else if (name === "drop-entry") entries = withoutEntry(entries, target);
    else docs = changed(docs, pathOf(op, target), changeOf(op, value));
  }
  if (entries === view.entries && docs === view.docs) return view;
  return { ...view, entries, docs: docs as WireView["docs"] };
}

function entryOf(value: unknown): WireEntry {
  const parsed = wireEntrySchema.safeParse(value);
  if (!parsed.success) throw new Error(`malformed view entry: ${describeMismatch(parsed.error)}`);
  return parsed.data;
}

function withEntry(entries: WireEntry[], entry: WireEntry): WireEntry[] {
  // Searched from the end, where nearly all changes are.
  const index = entries.findLastIndex((other) => other.id === entry.id);
  return index < 0 ? [...entries, entry] : entries.with(index, entry);
}

function withoutEntry(entries: WireEntry[], id: unknown): WireEntry[] {
  const kept = entries.filter((entry) => entry.id !== id);
  return kept.length === entries.length ? entries : kept;
}

function pathOf(op: WireOp, value: unknown): DocPath {
  const fits =
    Array.isArray(value) &&
    typeof value[0] === "string" &&
    value.every((step) => typeof step === "string" || Number.isSafeInteger(step));
  if (!fits) throw new Error(`malformed view change: ${JSON.stringify(op)}`);
  return value;
}

/** What a change makes of the value at its path; undefined stands for "nothing there". */
type Change = (old: JsonValue | undefined) => JsonValue | undefined;

function changeOf(op: WireOp, value: unknown): Change {
  if (op[0] === "set" && value !== undefined) return () => value as JsonValue;
  if (op[0] === "unset") return () => undefined;
  if (op[0] === "append" && typeof value === "string") {
    return (old) => {
      if (typeof old !== "string") throw misplaced(op[1] as DocPath);
      return old + value;
    };
  }
  throw new Error(`unknown view change: ${JSON.stringify(op)}`);
}

/** A copy of `parent` with the value at the path changed. Everything off the path is shared. */
function changed(
  parent: JsonValue | undefined,
  path: DocPath,
  change: Change,
  depth = 0,
): JsonValue | undefined {
  const step = path[depth];
  if (step === undefined) return change(parent);
  const old = memberOf(parent, step);
  const next = changed(old, path, change, depth + 1);
  if (Array.isArray(parent) && typeof step === "number" && step <= parent.length && step >= 0) {
    if (next === undefined) throw misplaced(path);
    return step === parent.length ? [...parent, next] : parent.with(step, next);
  }
  if (isJsonObject(parent) && typeof step === "string") {
    return next === undefined ? withoutMember(parent, step) : { ...parent, [step]: next };
  }
  throw misplaced(path);
}

function memberOf(parent: JsonValue | undefined, step: string | number): JsonValue | undefined {
  if (Array.isArray(parent)) return parent[step as number];
  return isJsonObject(parent) && Object.hasOwn(parent, step) ? parent[step] : undefined;
}

function withoutMember(parent: JsonObject, name: string): JsonObject {
  if (!Object.hasOwn(parent, name)) return parent;
  const { [name]: _, ...rest } = parent;
  return rest;
}

function misplaced(path: DocPath): Error {
  return new Error(`the view has no place for a change at ${path.join(".")}`);
}

/**
 * The changes that turn the one view into the other, few and small. An entry counts as unchanged
 * when it is the same object in both views; documents are compared by value, so that they may be
 * built anew each time. Entries keep their order; new ones come at the end.
 */
export function viewOps(before: WireView, after: WireView): WireOp[] {
  const ops: ViewOp[] = [];
  if (before.entries !== after.entries) ops.push(...entryOps(before.entries, after.entries));
  collectDocOps(before.docs, after.docs, [], ops);
  return ops;
}

function* entryOps(before: WireEntry[], after: WireEntry[]): Generator<ViewOp> {
  const old = new Map(before.map((entry) => [entry.id, entry]));
  const kept = new Set(after.map((entry) => entry.id));
  for (const id of old.keys()) if (!kept.has(id)) yield ["drop-entry", id];
  for (const entry of after) if (old.get(entry.id) !== entry) yield ["entry", entry];
}

function collectDocOps(
  before: JsonValue | undefined,
  after: JsonValue | undefined,
  path: DocPath,
  ops: ViewOp[],
): void {
  if (before === after) return;
  if (after === undefined) {
    ops.push(["unset", path]);
  } else if (isJsonObject(before) && isJsonObject(after)) {
    for (const name of new Set([...Object.keys(before), ...Object.keys(after)])) {
      collectDocOps(memberOf(before, name), memberOf(after, name), [...path, name], ops);
    }
  } else if (Array.isArray(before) && Array.isArray(after) && before.length <= after.length) {
    for (const [index, value] of after.entries()) {
      collectDocOps(before[index], value, [...path, index], ops);
    }
  } else if (typeof before === "string" && typeof after === "string" && after.startsWith(before)) {
    ops.push(["append", path, after.slice(before.length)]);
  } else {
    ops.push(["set", path, after]);
  }
}
