import { existsSync } from "node:fs";
import { basename, dirname, extname, join } from "node:path";
import type { Environment } from "@kyr/node-kit/environment.ts";
import {
  DOCUMENT_RUNTIME_MARKER,
  LIVE_DOC_RUNTIME_ENV,
} from "@kyr/runtime-contract/harness-paths.ts";

export interface DocumentRuntimePlaces {
  env: Environment;
  isPackaged: boolean;
  resourcesPath: string | undefined;
  execPath: string;
  /** The harness bundle, beside which an unpackaged app keeps its runtime. */
  harnessBinPath: string;
}

/** The folder of packages and skills that ships with the app; null when there is none. */
export function resolveDocumentRuntimeDir(places: DocumentRuntimePlaces): string | null {
  const named = places.env[LIVE_DOC_RUNTIME_ENV];
  if (named) return named;
  const candidates = candidateFolders(places);
  return candidates.find((folder) => existsSync(join(folder, DOCUMENT_RUNTIME_MARKER))) ?? null;
}

function candidateFolders(places: DocumentRuntimePlaces): string[] {
  const { isPackaged, resourcesPath, execPath, harnessBinPath } = places;
  if (!isPackaged) {
    const name = basename(harnessBinPath, extname(harnessBinPath));
    return [runtimeBeside(join(dirname(harnessBinPath), name))];
  }
  const shipped = resourcesPath === undefined ? [] : [join(resourcesPath, "runtime")];
  return [...shipped, runtimeBeside(execPath)];
}

function runtimeBeside(program: string): string {
  return join(`${program}-config`, "runtime");
}
