// Runs every bench beside its module, one after the other: `npm run bench [part of a path]`.
import { projectFiles } from "./files.mjs";
import { runPinned, runScript, setUp } from "./setup.mjs";

runScript(() => {
  setUp();
  // Some measure the whole app.
  const notBuilt = runPinned("node", ["scripts/build.mjs"]);
  if (notBuilt) return notBuilt;
  const wanted = process.argv[2] ?? "";
  const benches = projectFiles(".bench.ts").filter((file) => file.includes(wanted));
  const failed = benches.filter((file) => {
    console.log(`\n${file}`);
    return runPinned("node", [file]) !== 0;
  });
  if (failed.length > 0) console.error(`\nOver their limits: ${failed.join(", ")}`);
  return failed.length > 0 ? 1 : 0;
});
