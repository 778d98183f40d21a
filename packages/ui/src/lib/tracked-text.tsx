/** How a stretch between two marks is drawn, and what it is called. */
interface Change {
  readonly Element: "ins" | "del" | "s";
  readonly name: string;
  readonly end: string;
}

/** The marks of tracked changes, and of struck-out words, in the text of a cited block. */
const MARK = /(\{\+\+|\+\+\}|\{--|--\}|~~)/;
const CHANGES: ReadonlyMap<string, Change> = new Map([
  ["{++", { Element: "ins", name: "inserted", end: "++}" }],
  ["{--", { Element: "del", name: "deleted", end: "--}" }],
  ["~~", { Element: "s", name: "struck out", end: "~~" }],
]);

/** The stretches of a text. One that was cut short may lack the end of its last change. */
function stretchesOf(text: string): { text: string; change?: Change }[] {
  const stretches: { text: string; change?: Change }[] = [];
  let open: Change | undefined;
  for (const part of text.split(MARK)) {
    if (part === open?.end) open = undefined;
    else if (!open && CHANGES.has(part)) open = CHANGES.get(part);
    else if (part) stretches.push({ text: part, ...(open && { change: open }) });
  }
  return stretches;
}

/** The text with its changes in words, for where nothing can be struck out or underlined. */
export function trackedInWords(text: string): string {
  return stretchesOf(text)
    .map(({ text, change }) => (change ? `[${change.name}: ${text}]` : text))
    .join("");
}

/** A text whose changes are struck out and underlined, and named to screen readers. */
export function TrackedText({ text }: { readonly text: string }) {
  return stretchesOf(text).map(({ text, change }, index) =>
    change ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: a stretch is known by its place alone
      <change.Element key={index}>
        <span className="sr-only select-none">{` ${change.name}: `}</span>
        {text}
      </change.Element>
    ) : (
      text
    ),
  );
}
