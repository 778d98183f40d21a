import { readFileSync } from "node:fs";
import { join } from "node:path";
import { TEST_FILE } from "./floors.mjs";

/** The code of the main process that may come upon a person's folders. */
const MAIN_PROCESS =
  /^(?:src\/main\/(?:api|agents|canvas|citations|live-documents|pages|window|workspaces)|packages\/(?:agent-runtime|node-kit)|platform\/shell)\//;

/**
 * Its modules that touch the disk synchronously. In a folder that doesn't answer, such a call stops the
 * whole app, so all others use `node:fs/promises`.
 */
const SYNCHRONOUS = new Set([
  // These touch a person's folders, right after an asynchronous call was answered there.
  "packages/agent-runtime/src/citations/block-lookup.ts",
  "packages/agent-runtime/src/worker/job-worker.ts",
  "packages/node-kit/src/atomic-write.ts",
  "packages/node-kit/src/files.ts",
  "src/main/api/wiring-canvas.ts",
  "src/main/api/wiring-context.ts",

  // These touch only what belongs to the app or the system.
  "packages/agent-runtime/src/files/fs-broker.ts",
  "packages/agent-runtime/src/files/fs-watch.ts",
  "packages/agent-runtime/src/worker/harness-bin.ts",
  "packages/node-kit/src/folder-state.ts",
  "packages/node-kit/src/processes.ts",
  "packages/node-kit/src/secret-file.ts",
  "packages/node-kit/src/socket-files.ts",
  "platform/shell/src/address-inbox.ts",
  "platform/shell/src/chromium/browser-profile.ts",
  "platform/shell/src/chromium/page-services.ts",
  "platform/shell/src/chromium/shell-session.ts",
  "platform/shell/src/chromium/window-manager.ts",
  "platform/shell/src/create-desktop-shell.ts",
  "src/main/agents/frame-error-log.ts",
  "src/main/live-documents/copy-thread.ts",
  "src/main/live-documents/rpc-server.ts",
  "src/main/workspaces/managed-workspace.ts",
  "src/main/workspaces/words-file.ts",
]);

const SYNCHRONOUS_IMPORT =
  /import \{[^}]*\b(\w+Sync|isFolder|realpathDeepest|realpathIfPresent)\b[^}]*\} from "(?:node:fs|@kyr\/node-kit\/files\.ts|\.\/files\.ts)"/;

/**
 * Every module of the main process that newly touches the disk synchronously, as one line each.
 * @param {string} root the repository's folder
 * @param {string[]} files its source files, relative, with forward slashes
 */
export function synchronousDiskCalls(root, files) {
  return files.flatMap((file) => {
    if (!MAIN_PROCESS.test(file) || TEST_FILE.test(file) || SYNCHRONOUS.has(file)) return [];
    const name = SYNCHRONOUS_IMPORT.exec(readFileSync(join(root, file), "utf8"))?.[1];
    return name
      ? `${file}: ${name} stops the app in a folder that doesn't answer (scripts/disk-rules.mjs)`
      : [];
  });
}
