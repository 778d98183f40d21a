/** The class under which the style sheet has its dark palette. */
const DARK_CLASS = "dark";
const PREFERS_DARK = "(prefers-color-scheme: dark)";

/** Keeps the dark class on the elements while the query matches. */
function followSystemColourScheme(
  targets: readonly Element[],
  query: Pick<MediaQueryList, "matches" | "addEventListener">,
): void {
  const apply = ({ matches }: { matches: boolean }) => {
    for (const target of targets) target.classList.toggle(DARK_CLASS, matches);
  };
  apply(query);
  query.addEventListener("change", apply);
}

/** Has the whole page follow the system's light or dark setting. */
export function startFollowingSystemColourScheme(page: Document, view: Window): void {
  if (!page.body) throw new Error("colour-scheme: the document has no <body> to theme");
  followSystemColourScheme([page.documentElement, page.body], view.matchMedia(PREFERS_DARK));
}
