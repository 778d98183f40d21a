import { asNewerVersion } from "../xml/newer-version.ts";
import { parseXml } from "../xml/parse.ts";
import { serializeXml } from "../xml/serialize.ts";
import { cached, isSameXml, type XmlElement } from "../xml/tree.ts";
import { readZip, writeZip, type ZipEntry, zipEntry } from "./zip.ts";

/** A part as it was read, or as a tree once it has been changed. */
type Part = ZipEntry | { readonly name: string; readonly root: XmlElement };

/** A whole document at one moment. It is immutable, so copying and undoing are free. */
export interface PackageState {
  /** By name in lower case, because part names don't depend on case. */
  readonly parts: ReadonlyMap<string, Part>;
}

/** A package without parts. */
export const EMPTY_PACKAGE: PackageState = { parts: new Map() };

/** The files that packages were read from. */
const sources = new WeakMap<PackageState, Uint8Array>();
/** The files that other packages were written to. */
const exports = new WeakMap<PackageState, Uint8Array>();

/** Opens a ZIP package of at most so many megabytes unpacked. Parts are parsed when they are first used. */
export function readPackage(bytes: Uint8Array, megabytes?: number): PackageState {
  const entries = readZip(bytes, megabytes);
  const state = { parts: new Map(entries.map((entry) => [entry.name.toLowerCase(), entry])) };
  if (state.parts.size < entries.length) throw new Error("two of its parts have the same name");
  sources.set(state, bytes);
  return state;
}

/** The package as a file: the very bytes that it was read from, if it is unchanged. Don't modify them. */
export function packageBytes(state: PackageState): Uint8Array {
  const known = sources.get(state) ?? exports.get(state);
  if (known) return known;
  const bytes = writeZip([...state.parts.values()].map(entryOf));
  exports.set(state, bytes);
  return bytes;
}

/** Notes that a state was only computed from another one, so that it is still saved as the file of that. */
export function withFileOf(state: PackageState, original: PackageState): PackageState {
  const bytes = sources.get(original);
  if (bytes) sources.set(state, bytes);
  return state;
}

/** As `packageBytes`, but with what was computed, which is not in the file. */
export function computedBytes(state: PackageState): Uint8Array {
  const parts = [...state.parts.values()];
  return parts.some((part) => "root" in part) ? writeZip(parts.map(entryOf)) : packageBytes(state);
}

const entries = new WeakMap<Part, ZipEntry>();

function entryOf(part: Part): ZipEntry {
  if (!("root" in part)) return part;
  const entry = entries.get(part) ?? zipEntry(part.name, serializeXml(part.root));
  entries.set(part, entry);
  return entry;
}

const rootOf = cached((part: Part): XmlElement => {
  if ("root" in part) return part.root;
  try {
    return parseXml(part.bytes);
  } catch (cause) {
    const reason = (cause as Error).message.replace(/\.$/, "");
    throw new Error(`its part ${part.name} is not valid (${reason})`, { cause });
  }
});

/** Whether the package has a part of that name. */
export function hasPart(state: PackageState, name: string): boolean {
  return state.parts.has(name.toLowerCase());
}

/** The tree of a part, if there is such a part. Throws when it is not well-formed. */
export function partXml(state: PackageState, name: string | undefined): XmlElement | undefined {
  const part = name === undefined ? undefined : state.parts.get(name.toLowerCase());
  return part && rootOf(part);
}

/** The content of a part, if there is such a part. */
export function partBytes(state: PackageState, name: string): Uint8Array | undefined {
  const part = state.parts.get(name.toLowerCase());
  return part && entryOf(part).bytes;
}

/** Sets the tree of a part. Returns the same state when the part has that tree already. */
export function withPartXml(state: PackageState, name: string, root: XmlElement): PackageState {
  const old = state.parts.get(name.toLowerCase());
  if (old && rootOf(old) === root) return state;
  return withPart(state, { name: old?.name ?? name, root });
}

/** Adds a part whose content is already compressed, such as a picture. */
export function withPartBytes(state: PackageState, name: string, bytes: Uint8Array): PackageState {
  return withPart(state, zipEntry(name, bytes, true));
}

/** Removes a part. The caller must remove any references to it. */
export function withoutPart(state: PackageState, name: string): PackageState {
  const parts = new Map(state.parts);
  parts.delete(name.toLowerCase());
  return { parts };
}

/** The document with an empty file for each picture, for readers of its text. */
export function withoutPictures(state: PackageState): PackageState {
  const parts = [...state.parts].map(([name, part]): [string, Part] => [
    name,
    name.includes("/media/") ? zipEntry(part.name, new Uint8Array(), true) : part,
  ]);
  return { parts: new Map(parts) };
}

/**
 * A newer version of a document, which shares with the earlier one whatever is the same in both. In the
 * parts with these names, changed elements keep their keys.
 */
export function asVersionAfter(
  earlier: PackageState,
  newer: PackageState,
  names: readonly string[],
): PackageState {
  const treesToMatch = new Set(names.map((name) => name.toLowerCase()));
  function shared(name: string, part: Part): Part {
    const old = earlier.parts.get(name);
    if (old && isSameEntry(entryOf(old), entryOf(part))) return old;
    if (old && treesToMatch.has(name))
      return { name: part.name, root: asNewerVersion(rootOf(old), rootOf(part)) };
    return "root" in part ? part : withOwnBytes(part);
  }
  const parts = [...newer.parts].map(([name, part]) => [name, shared(name, part)] as const);
  const state = { parts: new Map(parts) };
  const source = sources.get(newer);
  if (source) sources.set(state, source);
  return state;
}

function isSameEntry(a: ZipEntry, b: ZipEntry): boolean {
  if (a.crc !== b.crc || a.bytes.length !== b.bytes.length) return false;
  return a.bytes.every((byte, index) => byte === b.bytes[index]);
}

/** An entry that doesn't keep the whole archive in memory. */
function withOwnBytes(entry: ZipEntry): ZipEntry {
  const packed = entry.packed.slice();
  return { ...entry, packed, bytes: entry.bytes === entry.packed ? packed : entry.bytes };
}

/** Frees what exporting a package has cached, but for what it shares with its successor. */
export function releaseExports(state: PackageState, successor = EMPTY_PACKAGE): void {
  exports.delete(state);
  for (const [name, part] of state.parts) {
    if (successor.parts.get(name) !== part) entries.delete(part);
  }
}

/** As `releaseExports`, for a package whose file has another version by now. */
export function releaseFile(state: PackageState): void {
  sources.delete(state);
  releaseExports(state);
}

/** Whether two states hold the same document, even if edits that cancel out lie between them. */
export function isSamePackage(a: PackageState, b: PackageState): boolean {
  if (a.parts.size !== b.parts.size) return false;
  return [...a.parts].every(([name, part]) => {
    const other = b.parts.get(name);
    if (!other || other === part) return other === part;
    return ("root" in part || "root" in other) && isSameXml(rootOf(part), rootOf(other));
  });
}

function withPart(state: PackageState, part: Part): PackageState {
  return { parts: new Map(state.parts).set(part.name.toLowerCase(), part) };
}
