import { vudFor } from "@kyr/harness/llm/vud-client.ts";
import { createCitationSupportJudge } from "../citations/citation-support-judge.ts";
import type { Account } from "./account.ts";
import type { Base } from "./base.ts";

/** The judge that grades citations. */
export function composeCitations({ env, harnessPaths, vudApiKey }: Base & Account) {
  const judgeSettings = {
    // There is no stored key while the environment has one.
    get ZADUVODO_API_KEY() {
      return vudApiKey.currentStoredKey() ?? env.ZADUVODO_API_KEY;
    },
    ZADUVODO_BASE_URL: env.ZADUVODO_BASE_URL,
  };
  return {
    judgeCitationSupport: createCitationSupportJudge(
      vudFor(judgeSettings, harnessPaths.config.authFile),
    ),
  };
}
