import { deflateSync, inflateSync } from "fflate";
import { crc32 } from "./crc32.ts";

/** A file of an archive. It keeps its packed form, so that writing it again costs nothing. */
export interface ZipEntry {
  readonly name: string;
  readonly bytes: Uint8Array;
  readonly packed: Uint8Array;
  readonly method: number;
  readonly crc: number;
}

/** What the archive's directory claims about an entry. */
interface Listing {
  name: string;
  flags: number;
  method: number;
  crc: number;
  size: number;
  packedSize: number;
  offset: number;
}

const BYTES_PER_MEGABYTE = 1024 * 1024;
/** Larger archives are neither read nor written. */
const MOST_MEGABYTES = 500;
const STORED = 0;
const DEFLATED = 8;
const LOCAL_HEADER = 0x04034b50;
const DIRECTORY_HEADER = 0x02014b50;
const DIRECTORY_END = 0x06054b50;
const WIDE_END_LOCATOR = 0x07064b50;
/** A field with this value has its real value in the 64-bit extension. */
const WIDE = 0xffffffff;
const COMPOUND_FILE = 0xe011cfd0;
const UTF8_NAMES = 0x800;
/** 1 January 1980, so that equal content gives equal bytes. */
const FIXED_DATE = 0x21;

const EMPTY = "it is empty";
const BROKEN = "it is not a whole ZIP package; it may be truncated or damaged";
const ENCRYPTED = "it is protected by a password, or is in an older binary format";

/** Makes an entry of these bytes, compressed unless `store` is set. */
export function zipEntry(name: string, bytes: Uint8Array, store = false): ZipEntry {
  const packed = store ? bytes : deflateSync(bytes, { level: 2 });
  return { name, bytes, packed, method: store ? STORED : DEFLATED, crc: crc32(bytes) };
}

/** Unpacks and verifies every file of an archive. Throws the reason why it can't be trusted. */
export function readZip(bytes: Uint8Array, megabytes = MOST_MEGABYTES): ZipEntry[] {
  if (bytes.length === 0) throw new Error(EMPTY);
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  if (bytes.length >= 4 && view.getUint32(0, true) === COMPOUND_FILE) throw new Error(ENCRYPTED);
  try {
    const listings = readDirectory(bytes, view).filter(({ name }) => !name.endsWith("/"));
    if (listings.reduce((sum, { size }) => sum + size, 0) > megabytes * BYTES_PER_MEGABYTE) {
      throw new Error(`it would unpack to more than ${megabytes} MB`);
    }
    return listings.map((listing) => unpack(bytes, view, listing));
  } catch (error) {
    throw error instanceof RangeError ? new Error(BROKEN, { cause: error }) : error;
  }
}

function readDirectory(bytes: Uint8Array, view: DataView): Listing[] {
  let end = bytes.length - 22;
  while (end >= 0 && view.getUint32(end, true) !== DIRECTORY_END) end--;
  if (end < 0) throw new Error(BROKEN);
  let count = view.getUint16(end + 10, true);
  let at = view.getUint32(end + 16, true);
  if (end >= 20 && view.getUint32(end - 20, true) === WIDE_END_LOCATOR) {
    const wideEnd = wideAt(view, end - 12);
    count = wideAt(view, wideEnd + 32);
    at = wideAt(view, wideEnd + 48);
  }
  const listings: Listing[] = [];
  while (listings.length < count) {
    if (view.getUint32(at, true) !== DIRECTORY_HEADER) throw new Error(BROKEN);
    const extra = at + 46 + view.getUint16(at + 28, true);
    const extraEnd = extra + view.getUint16(at + 30, true);
    const listing = {
      name: new TextDecoder().decode(bytes.subarray(at + 46, extra)).replaceAll("\\", "/"),
      flags: view.getUint16(at + 8, true),
      method: view.getUint16(at + 10, true),
      crc: view.getUint32(at + 16, true),
      packedSize: view.getUint32(at + 20, true),
      size: view.getUint32(at + 24, true),
      offset: view.getUint32(at + 42, true),
    };
    listings.push(widened(listing, view, extra, extraEnd));
    at = extraEnd + view.getUint16(at + 32, true);
  }
  return listings;
}

function widened(listing: Listing, view: DataView, extra: number, extraEnd: number): Listing {
  let at = extra;
  while (at + 4 <= extraEnd && view.getUint16(at, true) !== 1)
    at += 4 + view.getUint16(at + 2, true);
  if (at + 4 > extraEnd) return listing;
  const wideFields = (["size", "packedSize", "offset"] as const).filter((f) => listing[f] === WIDE);
  const values = wideFields.map((field, index) => [field, wideAt(view, at + 4 + 8 * index)]);
  return { ...listing, ...Object.fromEntries(values) };
}

function wideAt(view: DataView, at: number): number {
  return Number(view.getBigUint64(at, true));
}

function unpack(archive: Uint8Array, view: DataView, listing: Listing): ZipEntry {
  const { name, method, crc, size, offset } = listing;
  if (listing.flags & 1) throw new Error(ENCRYPTED);
  if (view.getUint32(offset, true) !== LOCAL_HEADER) throw new Error(BROKEN);
  const start = offset + 30 + view.getUint16(offset + 26, true) + view.getUint16(offset + 28, true);
  const packed = archive.subarray(start, start + listing.packedSize);
  const bytes = method === STORED ? packed : method === DEFLATED ? inflated(packed, size) : null;
  if (bytes?.length !== size || crc32(bytes) !== crc)
    throw new Error(`its part ${name} is damaged`);
  return { name, bytes, packed, method, crc };
}

/**
 * Inflates an entry, with the output limited to one byte more than its declared size. That extra
 * byte reveals a declared size that is too small.
 */
function inflated(packed: Uint8Array, size: number): Uint8Array | null {
  if (packed.length === 0) return packed;
  try {
    return inflateSync(packed, { out: new Uint8Array(size + 1) });
  } catch {
    return null;
  }
}

/** Writes an archive with fixed dates. Throws if it could not be read again. */
export function writeZip(entries: readonly ZipEntry[]): Uint8Array {
  if (
    entries.reduce((sum, each) => sum + each.bytes.length, 0) >
    MOST_MEGABYTES * BYTES_PER_MEGABYTE
  )
    throw new Error(
      `The document would have more than ${MOST_MEGABYTES} MB, and could not be opened again. It was not written.`,
    );
  const names = entries.map(({ name }) => new TextEncoder().encode(name));
  const namesLength = names.reduce((sum, name) => sum + name.length, 0);
  const directory = entries.reduce((sum, { packed }) => sum + 30 + packed.length, namesLength);
  const directoryLength = 46 * entries.length + namesLength;
  const bytes = new Uint8Array(directory + directoryLength + 22);
  const view = new DataView(bytes.buffer);
  let at = 0;
  let listingAt = directory;
  entries.forEach((entry, index) => {
    const name = names[index]!;
    view.setUint32(at, LOCAL_HEADER, true);
    writeSharedFields(view, at + 4, entry, name);
    bytes.set(name, at + 30);
    bytes.set(entry.packed, at + 30 + name.length);
    view.setUint32(listingAt, DIRECTORY_HEADER, true);
    view.setUint16(listingAt + 4, 20, true);
    writeSharedFields(view, listingAt + 6, entry, name);
    view.setUint32(listingAt + 42, at, true);
    bytes.set(name, listingAt + 46);
    at += 30 + name.length + entry.packed.length;
    listingAt += 46 + name.length;
  });
  view.setUint32(listingAt, DIRECTORY_END, true);
  view.setUint16(listingAt + 8, entries.length, true);
  view.setUint16(listingAt + 10, entries.length, true);
  view.setUint32(listingAt + 12, directoryLength, true);
  view.setUint32(listingAt + 16, directory, true);
  return bytes;
}

/** The fields that an entry's own header and its listing have in common. */
function writeSharedFields(view: DataView, at: number, entry: ZipEntry, name: Uint8Array): void {
  view.setUint16(at, 20, true);
  view.setUint16(at + 2, UTF8_NAMES, true);
  view.setUint16(at + 4, entry.method, true);
  view.setUint16(at + 8, FIXED_DATE, true);
  view.setUint32(at + 10, entry.crc, true);
  view.setUint32(at + 14, entry.packed.length, true);
  view.setUint32(at + 18, entry.bytes.length, true);
  view.setUint16(at + 22, name.length, true);
}
