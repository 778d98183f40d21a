const BOX = "wrap-anywhere select-text rounded-lg border px-3 py-2 text-[13px] leading-5";

/** The classes of a box that reports a failure. */
export const ERROR_BOX = `${BOX} border-support-error-subtle bg-support-error-subtler text-support-error-strong`;

/** The classes of a box with a brief notice. */
export const NOTE_BOX = `${BOX} bg-surface-medium text-muted-foreground`;
