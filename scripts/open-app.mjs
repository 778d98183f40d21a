// Opens the built app. Where no cloud service is set it gets one on this machine.
import { fork, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { ROOT } from "./files.mjs";

/** The addresses that the services on this machine answer. */
const CLOUD_SETTINGS = [
  "TESSARY_CLOUD_API_URL",
  "TESSARY_CLOUD_DASHBOARD_URL",
  "TESSARY_JUDGE_URL",
];

const addresses = CLOUD_SETTINGS.some((name) => process.env[name]) ? {} : await localAddresses();
const app = spawn(process.execPath, [join(ROOT, "out/main/index.mjs"), ...process.argv.slice(2)], {
  stdio: "inherit",
  env: { ...process.env, ...addresses },
});
for (const signal of /** @type {const} */ (["SIGINT", "SIGTERM", "SIGHUP"]))
  process.on(signal, () => app.kill(signal));
const [code] = await once(app, "exit");
process.exit(code ?? 1);

/** Starts the services, which end with this process, and answers the settings that lead to them. */
async function localAddresses() {
  const services = fork(join(ROOT, "platform/local-services/src/main.ts"), {
    stdio: ["ignore", "pipe", "inherit", "ipc"],
  });
  if (!services.stdout) throw new Error("The local services have no output to read.");
  for await (const origin of createInterface(services.stdout))
    return Object.fromEntries(CLOUD_SETTINGS.map((name) => [name, origin]));
  throw new Error("The local services did not start.");
}
