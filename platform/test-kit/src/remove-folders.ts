import { createFoldersRoot, FOLDERS_VARIABLE, removeFolders } from "./temporary-folder.ts";

/**
 * Set-up of a whole test run: the runner ends its workers before they can tidy up, so that their
 * temporary folders stand in one folder of the run, removed at its end.
 */
export default function setup(): () => void {
  const root = createFoldersRoot();
  process.env[FOLDERS_VARIABLE] = root;
  return () => removeFolders(root);
}
