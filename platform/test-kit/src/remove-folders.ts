import { createFoldersRoot, FOLDERS_VARIABLE, removeFolders } from "./temporary-folder.ts";

/**
 * Global set-up of a test run. The runner ends its workers before they can clean up, so their
 * temporary folders go into one folder, which is removed at the end of the run.
 */
export default function setup(): () => void {
  const root = createFoldersRoot();
  process.env[FOLDERS_VARIABLE] = root;
  return () => removeFolders(root);
}
