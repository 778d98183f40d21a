import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { MAIN_ENTRY } from "../app/app-files.ts";

/**
 * Starts the built app, which then takes changes to its environment from its parent process and
 * confirms each. The app reads what its file dialogs answer with whenever one would open.
 */
process.on("message", (changes: Record<string, string>) => {
  Object.assign(process.env, changes);
  process.send?.("changed");
});
process.channel?.unref();
await import(pathToFileURL(resolve(MAIN_ENTRY)).href);
