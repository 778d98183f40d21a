// Runs an app together with the local services, for as long as the app lives.
import { fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { ignoreClosedOutput } from "../packages/node-kit/src/standard-output.ts";
import { LAUNCHER_VARIABLE, RELAUNCH_MESSAGE } from "../platform/shell/src/launcher-link.ts";
import { ROOT } from "./files.mjs";

/** The addresses that the local services answer. */
const CLOUD_SETTINGS = [
  "TESSARY_CLOUD_API_URL",
  "TESSARY_CLOUD_DASHBOARD_URL",
  "TESSARY_JUDGE_URL",
];

/** Services that end this often within a minute are given up. */
const MOST_RESTARTS = 5;
const RESTART_WINDOW_MS = 60_000;

/**
 * Runs the app, again after each relaunch, and resolves to its last exit code. Unless a cloud service
 * is set, the local services run beside it; when they can't, the app is ended and the code is 1.
 * @param {string} appScript
 * @param {string[]} args
 */
export async function launch(appScript, args) {
  ignoreClosedOutput();
  const stop = new AbortController();
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => stop.abort());
  let hasFailed = false;
  /** @type {NodeJS.ProcessEnv} */
  const env = {
    ...process.env,
    // Calls on a network folder that just stops answering each keep a thread, and there are only
    // four by default. `folder-state.ts` in node-kit sees to it that no further calls follow.
    UV_THREADPOOL_SIZE: process.env.UV_THREADPOOL_SIZE ?? "16",
  };
  /** @type {import("node:child_process").ChildProcess | undefined} */
  let app;

  if (!CLOUD_SETTINGS.some((name) => process.env[name])) {
    // A relay address that the person has set, even an empty one, is kept.
    const hasRelay = env.TESSARY_TRACE_RELAY_URL !== undefined;
    const settings = hasRelay ? CLOUD_SETTINGS : [...CLOUD_SETTINGS, "TESSARY_TRACE_RELAY_URL"];
    const noteAddress = (/** @type {string} */ origin) => {
      if (env.TESSARY_CLOUD_API_URL === origin) return;
      const changed = Object.fromEntries(settings.map((name) => [name, origin]));
      Object.assign(env, changed);
      // Fails when the app has just ended. The next one gets the environment.
      app?.send(changed, () => {});
    };
    const services = await startServices(noteAddress);
    keepRunning(services, noteAddress, stop.signal).catch((error) => {
      if (stop.signal.aborted) return;
      console.error(`${error.message} Tessary can't run without them.`);
      hasFailed = true;
      stop.abort();
    });
  }

  let code = 0;
  for (let isWanted = true; isWanted && !stop.signal.aborted; ) {
    isWanted = false;
    const running = fork(appScript, args, { env: environmentFor(env), execArgv: [] });
    app = running;
    const end = () => running.kill();
    stop.signal.addEventListener("abort", end);
    running.on("message", (message) => {
      isWanted ||= message === RELAUNCH_MESSAGE;
    });
    // Unlike "exit", "close" comes after the last message.
    code = (await once(running, "close"))[0] ?? 1;
    stop.signal.removeEventListener("abort", end);
  }
  return hasFailed ? 1 : code;
}

/**
 * Adds a note of what differs from the launcher's own environment.
 * @param {NodeJS.ProcessEnv} env
 */
function environmentFor(env) {
  const changed = Object.keys(env).filter((name) => env[name] !== process.env[name]);
  const earlier = Object.fromEntries(changed.map((name) => [name, process.env[name] ?? null]));
  return { ...env, [LAUNCHER_VARIABLE]: JSON.stringify(earlier) };
}

/**
 * Starts the services, which end with this process. Resolves once they answer.
 * @param {(origin: string) => void} onAddress called then, and whenever they have moved
 */
async function startServices(onAddress) {
  const child = fork(join(ROOT, "platform/local-services/src/main.ts"), {
    stdio: ["ignore", "pipe", "inherit", "ipc"],
    execArgv: [],
  });
  const ended = once(child, "exit");
  if (!child.stdout) throw new Error("The local services have no output to read.");
  const lines = createInterface(child.stdout).on("line", onAddress);
  await new Promise((resolve, reject) => {
    lines.once("line", resolve);
    lines.once("close", () => reject(new Error("The local services did not start.")));
  });
  return { ended };
}

/**
 * Restarts the services whenever they end. Rejects when they can't run any more.
 * @param {Awaited<ReturnType<typeof startServices>>} services
 * @param {(origin: string) => void} onAddress
 * @param {AbortSignal} signal
 */
async function keepRunning(services, onAddress, signal) {
  /** @type {number[]} */
  let restarts = [];
  for (;;) {
    await services.ended;
    if (signal.aborted) return;
    restarts = [...restarts.filter((time) => time > Date.now() - RESTART_WINDOW_MS), Date.now()];
    if (restarts.length > MOST_RESTARTS) throw new Error("The local services keep ending.");
    services = await startServices(onAddress);
  }
}
