// Format, lint rules, import rules and calls that could stop the app: `npm run lint`.
import { spawnSync } from "node:child_process";
import { synchronousDiskCalls } from "./disk-rules.mjs";
import { projectFiles, ROOT } from "./files.mjs";
import { brokenImportRules } from "./import-rules.mjs";

const files = projectFiles(".ts", ".tsx");
const problems = [...brokenImportRules(ROOT, files), ...synchronousDiskCalls(ROOT, files)];
for (const problem of problems) console.error(problem);

const biome = spawnSync("biome", ["check", "--error-on-warnings"], { cwd: ROOT, stdio: "inherit" });
process.exitCode = problems.length > 0 || biome.status !== 0 ? 1 : 0;
