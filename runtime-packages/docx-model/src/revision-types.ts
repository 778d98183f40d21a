/** The engine's revision types, and the short codes that the read model writes for them. */
export const REVISION_TYPES = {
  insertion: "ins",
  deletion: "del",
  "run-properties-change": "rPrChange",
  "paragraph-properties-change": "pPrChange",
  "numbering-change": "numChange",
  "table-cell-insertion": "tcIns",
  "table-cell-deletion": "tcDel",
  "table-cell-merge": "tcMerge",
  "table-cell-properties-change": "tcPrChange",
  "table-properties-change": "tblPrChange",
  "table-grid-change": "tblGridChange",
  "section-properties-change": "sectPrChange",
} as const;

/** A revision's type as the engine names it. */
export type RevisionType = keyof typeof REVISION_TYPES;

/** A revision's type as the read model names it. */
export type RevisionCode = (typeof REVISION_TYPES)[RevisionType];

/** The types whose content is removed when they are rejected. */
export const REMOVED_BY_REJECTING: ReadonlySet<RevisionType> = new Set([
  "insertion",
  "table-cell-insertion",
]);

const REMOVED_BY_ACCEPTING: ReadonlySet<RevisionType> = new Set([
  "deletion",
  "table-cell-deletion",
]);

/** Whether a revision adds or removes content. All others change attributes. */
export function isContentType(type: RevisionType): boolean {
  return REMOVED_BY_REJECTING.has(type) || REMOVED_BY_ACCEPTING.has(type);
}
