/** What the app and the harness must agree on in order to start the process. */

/** The file extension of the harness's bundle. */
export const HARNESS_BUNDLE_EXTENSION = "mjs";

/** Set to "1", this variable makes the app's executable run a plain script instead of the app. */
export const RUN_AS_SCRIPT_ENV = "KYR_RUN_PLAIN_SCRIPT";
