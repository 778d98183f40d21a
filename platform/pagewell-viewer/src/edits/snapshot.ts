/**
 * Edits as pdf.js keeps them in a document's annotation storage. The format of the entries is no
 * public interface of pdf.js, which is why its version is pinned.
 */

/** pdf.js treats entries whose key begins with this as annotations, all others as form values. */
export const ANNOTATION_KEY_PREFIX = "pdfjs_internal_editor_";

/** The values of `annotationType` that pdf.js can write. */
export const EDITOR_TYPE = { freeText: 3, highlight: 9, ink: 15 } as const;

/** One annotation to add, change or delete, or the value of one form widget. */
export interface Entry {
  /** The annotation in the file that is changed or deleted; absent for a new one. */
  id?: string | null;
  deleted?: boolean;
  pageIndex?: number;
  annotationType?: number;
  rect?: number[];
  /** The popup that the annotation has in the file. */
  popupRef?: string | null;
  /** The annotation's comment, when that was edited. */
  popup?: { contents: string; deleted: boolean; rect?: number[] };
  value?: unknown;
  [member: string]: unknown;
}

/** All edits since a document was loaded, by a key that stays the same for one annotation. */
export type Snapshot = ReadonlyMap<string, Entry>;

export function isAnnotationKey(key: string): boolean {
  return key.startsWith(ANNOTATION_KEY_PREFIX);
}

/**
 * The key of an annotation in a snapshot. One of the file is keyed by its id, because pdf.js makes a
 * new editor with a new key for it whenever a tool is picked.
 */
export function snapshotKey(storageKey: string, id: string | null | undefined): string {
  return id ? ANNOTATION_KEY_PREFIX + id : storageKey;
}

/** Copies the annotation entries of a storage. */
export function annotationEntries(storage: Iterable<[string, Entry]>): Map<string, Entry> {
  const entries = new Map<string, Entry>();
  for (const [storageKey, entry] of storage) {
    if (!isAnnotationKey(storageKey)) continue;
    const key = snapshotKey(storageKey, entry.id);
    entries.set(key, { ...entries.get(key), ...entry });
  }
  return entries;
}

/** Copies the form entries of a storage, which pdf.js changes in place. */
export function fieldEntries(storage: Iterable<[string, Entry]>): Map<string, Entry> {
  const fields = [...storage].filter(([key]) => !isAnnotationKey(key));
  return new Map(fields.map(([key, entry]) => [key, { ...entry }]));
}

/** How the entry under one key differs between two snapshots. */
export interface Difference {
  key: string;
  before: Entry | undefined;
  after: Entry | undefined;
}

export function differences(before: Snapshot, after: Snapshot): Difference[] {
  return [...new Set([...before.keys(), ...after.keys()])]
    .map((key) => ({ key, before: before.get(key), after: after.get(key) }))
    .filter((pair) => fingerprint(pair.before) !== fingerprint(pair.after));
}

/** Leaves out what changes without an edit: zooming moves a drawing's margins and last digits. */
function fingerprint(entry: Entry | undefined): string | undefined {
  if (!entry) return undefined;
  const { rect, popup, structTreeParentId: _, ...rest } = entry;
  const essence = [rest, popup?.contents, rest.paths ? null : rect];
  return JSON.stringify(essence, (_key, value) =>
    typeof value === "number" ? Math.round(value * 100) : value,
  );
}

/** The SDK event that reports a difference. */
export function eventFor({ key, before, after }: Difference): string {
  if (!isAnnotationKey(key)) return "formFieldValues.update";
  const isInFile = Boolean((before ?? after)?.id);
  const existed = before ? !before.deleted : isInFile;
  const exists = after ? !after.deleted : isInFile;
  if (existed === exists) return "annotations.update";
  return exists ? "annotations.create" : "annotations.delete";
}
