/** The longest path that is shown whole, in UTF-16 code units. */
const PATH_MAX_LENGTH = 42;

/** Shortens a path to its last folders behind "/…/". The last one is kept however long it is. */
export function abbreviateWorkspacePath(absolutePath: string, maxLength = PATH_MAX_LENGTH): string {
  const path = absolutePath.replace(/(?<!\/)\/+$/, "");
  const segments = path.split("/").filter(Boolean);
  if (path.length <= maxLength || segments.length === 0) return path;
  const tailFrom = (index: number) => segments.slice(index).join("/");
  let first = segments.length - 1;
  while (first > 0 && `/…/${tailFrom(first - 1)}`.length <= maxLength) first--;
  return `${first === 0 ? "/" : "/…/"}${tailFrom(first)}`;
}
