/** What stands around inserted and deleted text where tracked changes are written as text. */
export const CHANGE_MARKERS = ["{++", "++}", "{--", "--}"] as const;
