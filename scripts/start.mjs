// Sets up what is missing, builds what has changed and opens the app: `npm start`.
import { join } from "node:path";
import { ROOT } from "./files.mjs";
import { offerLinkHandler } from "./link-handler.mjs";
import { PINNED_NODE, runPinned, runScript, setUp } from "./setup.mjs";

const OPEN_APP = "scripts/open-app.mjs";

runScript(() => {
  setUp();
  const failure = runPinned("node", ["scripts/build.mjs"]);
  if (failure) return failure;
  offerLinkHandler([PINNED_NODE, join(ROOT, OPEN_APP)]);
  return runPinned("node", [OPEN_APP, ...process.argv.slice(2)]);
});
