/** The markers around inserted and deleted text when tracked changes are written as text. */
export const CHANGE_MARKERS = ["{++", "++}", "{--", "--}"] as const;
