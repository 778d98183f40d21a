// Format, lint rules and import rules: `npm run lint`.
import { spawnSync } from "node:child_process";
import { projectFiles, ROOT } from "./files.mjs";
import { brokenImportRules } from "./import-rules.mjs";

const problems = brokenImportRules(ROOT, projectFiles(".ts", ".tsx"));
for (const problem of problems) console.error(problem);

const biome = spawnSync("biome", ["check", "--error-on-warnings"], { cwd: ROOT, stdio: "inherit" });
process.exitCode = problems.length > 0 || biome.status !== 0 ? 1 : 0;
