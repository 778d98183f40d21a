/** What the app and the agent program agree on before the first line is spoken. */

/** The file extension of the agent program's bundle. */
export const HARNESS_BUNDLE_EXTENSION = "mjs";

/** Set to "1", this variable makes the app's executable run a plain script instead of the app. */
export const RUN_AS_SCRIPT_ENV = "KYR_RUN_PLAIN_SCRIPT";
