// Every check of the project: `npm test`. Arguments go to the test runner.
import { runPinned, runScript, setUp } from "./setup.mjs";

runScript(() => {
  setUp({ display: true });
  const testArguments = process.argv.slice(2);
  return (
    runPinned("node", ["scripts/build.mjs"]) ||
    runPinned("node", ["scripts/lint.mjs"]) ||
    runPinned("tsc", ["-p", "."]) ||
    runPinned("vitest", ["run", ...testArguments])
  );
});
