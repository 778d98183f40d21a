/*
 * Starts the app against local services, marks the run as failed if a tracing or crash library was
 * loaded during startup, then compares desktop calls with chats shared and not shared. The load
 * hook has to be on disk before the app starts, because `NODE_OPTIONS` is read at process start.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { startLocalServices } from "@kyr/local-services/start.ts";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { startApp } from "./testing/running-app.ts";

declare const kyrIpc: DesktopClient;

const folder = temporaryFolder();
const document = join(folder, "notes.md");
writeFileSync(document, "Notes");

// Lists the scripts that the main process loads.
const loadLog = join(folder, "loaded.txt");
const logger = join(folder, "logger.mjs");
// URLs are appended without a separator, which is enough for the global match further down.
writeFileSync(
  logger,
  `import { appendFileSync } from "node:fs";
  import { registerHooks } from "node:module";
  registerHooks({ load: (url, context, next) => (appendFileSync(${JSON.stringify(loadLog)}, url), next(url, context)) });`,
);

const services = await startLocalServices({ dataFolder: temporaryFolder() });
const app = await startApp({
  TESSARY_CLOUD_API_URL: services.origin,
  TESSARY_TRACE_RELAY_URL: services.origin,
  NODE_OPTIONS: `--import=${pathToFileURL(logger)}`,
});
/**
 * This must be read before the first traced call, since that call loads the tracer. Without a
 * match the result is null.
 */
const early = readFileSync(loadLog, "utf8").match(/langfuse-tracer|sentry-client/g);
console.log(`${early ? "TOO SLOW" : "ok"}  libraries loaded before the window: ${early ?? "none"}`);
if (early) process.exitCode = 1;

const calls = (shareChats: boolean) => () =>
  app.page.evaluate(
    async ([shareChats, path]) => {
      // Both sides switch the preference once per 200 calls, so its cost falls on each alike.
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
