// Sets up what is missing, builds what has changed and opens the app: `npm start`.
import { runPinned, runScript, setUp } from "./setup.mjs";

runScript(() => {
  setUp();
  return (
    runPinned("node", ["scripts/build.mjs"]) ||
    runPinned("node", ["scripts/open-app.mjs", ...process.argv.slice(2)])
  );
});
