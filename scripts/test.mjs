// Every check of the project: `npm test`. Arguments go to the test runner.
import { runPinned, runScript, setUp } from "./setup.mjs";

/** With a display, the tests' windows would open over the person's work and lose the keyboard to it. */
const UNWANTED_VARIABLES = ["DISPLAY", "WAYLAND_DISPLAY", "NODE_ENV"];

/** The set-up may need a proxy. The tests only talk to this machine, and would ask the proxy for it. */
const PROXY_VARIABLES = ["http_proxy", "https_proxy", "all_proxy"];

runScript(() => {
  for (const name of UNWANTED_VARIABLES) delete process.env[name];
  setUp({ forTests: true });
  for (const name of PROXY_VARIABLES) {
    delete process.env[name];
    delete process.env[name.toUpperCase()];
  }
  const testArguments = process.argv.slice(2);
  return (
    runPinned("node", ["scripts/build.mjs"]) ||
    runPinned("node", ["scripts/lint.mjs"]) ||
    runPinned("tsc", ["-p", "."]) ||
    runPinned("vitest", ["run", ...testArguments])
  );
});
