// Every check of the project: `npm test`. Arguments go to the test runner.
import { runPinned, runScript, setUp } from "./setup.mjs";

/** With a display, the tests' windows would open over the person's work and lose the keyboard to it. */
const UNWANTED_VARIABLES = ["DISPLAY", "WAYLAND_DISPLAY", "NODE_ENV"];

runScript(() => {
  for (const name of UNWANTED_VARIABLES) delete process.env[name];
  setUp({ display: true });
  const testArguments = process.argv.slice(2);
  return (
    runPinned("node", ["scripts/build.mjs"]) ||
    runPinned("node", ["scripts/lint.mjs"]) ||
    runPinned("tsc", ["-p", "."]) ||
    runPinned("vitest", ["run", ...testArguments])
  );
});
