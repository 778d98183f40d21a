import { join } from "node:path";
import { vudFor } from "@kyr/harness/llm/vud-client.ts";
import { createCitationSupportJudge } from "../citations/citation-support-judge.ts";
import { createCurrentCitationTextReader } from "../citations/current-citation-text.ts";
import type { Account } from "./account.ts";
import type { Base } from "./base.ts";
import type { Settings } from "./settings.ts";

/** The reader that finds citations in changed documents, and the judge that grades them. */
export function composeCitations(services: Base & Settings & Account) {
  const { env, shell, files, runtimeDir, harnessPaths, vudApiKey } = services;
  const judgeSettings = {
    // There is no stored key while the environment has one.
    get ZADUVODO_API_KEY() {
      return vudApiKey.currentStoredKey() ?? env.ZADUVODO_API_KEY;
    },
    ZADUVODO_BASE_URL: env.ZADUVODO_BASE_URL,
  };
  return {
    currentCitationPageTexts: createCurrentCitationTextReader({
      runtimeDir,
      workerPath: files.citationTextWorker,
      execPath: shell.app.executablePath,
      scratchFolder: join(shell.app.userDataFolder, "citation-text"),
    }),
    judgeCitationSupport: createCitationSupportJudge(
      vudFor(judgeSettings, harnessPaths.config.authFile),
    ),
  };
}
