import { globSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { startLocalServices } from "@kyr/local-services/start.ts";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { startApp } from "../testing/running-app.ts";

declare const kyrIpc: DesktopClient;

const folder = temporaryFolder();
const document = join(folder, "notes.md");
writeFileSync(document, "Notes");

// Lists the scripts that the main process loads.
const loadLog = join(folder, "loaded.txt");
const logger = join(folder, "logger.mjs");
writeFileSync(
  logger,
  `import { appendFileSync } from "node:fs";
  import { registerHooks } from "node:module";
  registerHooks({ load: (url, context, next) => (appendFileSync(${JSON.stringify(loadLog)}, url + "\\n"), next(url, context)) });`,
);

/** A name that only each library's own code holds. */
const LIBRARIES = { tracing: "LangfuseSpanProcessor", crashes: "ServerRuntimeClient" };

/** The libraries whose code is in any of these scripts. */
function librariesIn(scripts: (string | URL)[]): string[] {
  const code = scripts.map((script) => readFileSync(script, "utf8")).join();
  return Object.entries(LIBRARIES).flatMap(([name, mark]) => (code.includes(mark) ? name : []));
}

if (librariesIn(globSync("out/main/**/*.mjs")).length < Object.keys(LIBRARIES).length) {
  throw new Error("A library can no longer be recognised in the build.");
}

const services = await startLocalServices({ dataFolder: temporaryFolder() });
const app = await startApp({
  TESSARY_CLOUD_API_URL: services.origin,
  TESSARY_TRACE_RELAY_URL: services.origin,
  NODE_OPTIONS: `--import=${pathToFileURL(logger)}`,
});
const loaded = readFileSync(loadLog, "utf8").match(/^file:.*/gm)!;
const early = librariesIn(loaded.map((url) => new URL(url))).join(", ");
console.log(`${early ? "TOO SLOW" : "ok"}  libraries loaded before the window: ${early || "none"}`);
if (early) process.exitCode = 1;

const calls = (shareChats: boolean) => () =>
  app.page.evaluate(
    async ([shareChats, path]) => {
      await kyrIpc.setPrivacyPreferences({ shareChats });
      for (let call = 0; call < 200; call++) await kyrIpc.checkDocuments([path]);
    },
    [shareChats, document] as const,
  );

await compare({
  name: "a traced desktop call against an untraced one",
  limit: 1.5,
  subject: calls(true),
  baseline: calls(false),
  rounds: 11,
});

await app.close();
await services.close();
