const SHELL_ENTRY = /^(?:pages(?:-\d+)?|pages-to-clear\.json|open-url-\d+\.sock)$/;

/** Whether an entry of the user-data folder is the shell's own, such as the browser's profile. */
export function isShellEntry(name: string): boolean {
  return SHELL_ENTRY.test(name);
}
