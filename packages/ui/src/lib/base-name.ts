/** The last non-empty segment of a POSIX or Windows path; the path itself when it has none. */
export function baseName(path: string): string {
  return path.split(/[/\\]/).findLast((segment) => segment !== "") ?? path;
}
