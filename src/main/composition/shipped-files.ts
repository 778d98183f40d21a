/*
 * Finds the places of the agent program, the document runtime, the tools and the app bundle from
 * facts about the running app. They are worked out once, at composition, except the agent program,
 * which stays a function.
 */
import { existsSync } from "node:fs";
import { resolveHarnessBin } from "@kyr/agent-runtime/worker/harness-bin.ts";
import { resolveAppBundleContentsDir, resolveBundledToolsDir } from "../app/app-bundle.ts";
import { resolveDocumentRuntimeDir } from "../app/document-runtime-dir.ts";
import type { Base } from "./base.ts";

/** What ships with the app: the agent program, its packages and skills, and its search tools. */
export function findShippedFiles({ shell: { app }, env }: Base) {
  const { isPackaged, executablePath: execPath, resourcesFolder: resourcesPath } = app;
  // Resolved again at each call, but also run once below for runtimeDir, so if it throws,
  // composing fails too.
  const harnessBin = () => resolveHarnessBin({ resourcesFolder: resourcesPath });
  return {
    harnessBin,
    runtimeDir: resolveDocumentRuntimeDir({
      env,
      isPackaged,
      resourcesPath,
      execPath,
      harnessBinPath: harnessBin(),
    }),
    toolsDir: resolveBundledToolsDir({ isPackaged, resourcesPath, appPath: app.appFolder }),
    appBundleDir: resolveAppBundleContentsDir({
      isPackaged,
      platform: process.platform,
      execPath,
      exists: existsSync,
    }),
  };
}
