// Sets up what is missing, builds what has changed and opens the app: `npm start`.
import { runPinned, runScript, setUp } from "./setup.mjs";

runScript(() => {
  setUp();
  return runPinned("node", ["platform/shell/src/demo/main.ts", ...process.argv.slice(2)]);
});
