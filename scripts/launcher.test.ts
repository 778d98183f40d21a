/*
 * Runs the real launcher as a child process with a small app on the real shell, and checks how
 * app, launcher and local services start, move and end together. The app prints one line when it
 * starts and one at each change of its settings. Tests take these lines in order through
 * `nextApp`, so each call waits for one start or one change. Launchers that are given the same
 * data folder are expected to report the same address.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:net";
import { delimiter, dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { untilPasses } from "@kyr/test-kit/until-passes.ts";
import { expect, onTestFinished, test } from "vitest";

/**
 * The launcher's source comes from the command line and the app lies in a temporary folder, so
 * relative imports wouldn't resolve there. The result is an absolute URL, already quoted for use
 * in code.
 */
const moduleAt = (path: string) => JSON.stringify(new URL(path, import.meta.url).href);

/**
 * An app on the real shell that prints its id, cloud and relay, again when those change, and relaunches
 * on a signal.
 */
const APP = `
import { startTestShell } from ${moduleAt("../platform/shell/src/testing/test-shell.ts")};
const { shell } = await startTestShell();
const { app } = shell;
process.on("SIGUSR2", () => { app.relaunch(); app.exit(0); });
const print = (settings) =>
  console.log(process.pid, settings.TESSARY_CLOUD_API_URL, settings.TESSARY_TRACE_RELAY_URL);
app.on("settings-changed", print);
print(process.env);`;

function startLauncher(folder = temporaryFolder(), { app = APP, env = process.env } = {}) {
  const script = join(folder, "app.mjs");
  writeFileSync(script, app);
  const source = `import { launch } from ${moduleAt("./launcher.mjs")};
    process.exit(await launch(${JSON.stringify(script)}, []));`;
  const launcher = spawn(process.execPath, ["--input-type=module", "-e", source], {
    env: { ...env, XDG_DATA_HOME: folder },
  });
  onTestFinished(() => void launcher.kill());
  const lines = createInterface(launcher.stdout)[Symbol.asyncIterator]();
  return {
    launcher,
    addressFile: join(folder, "tessary/local-services/address.json"),
    // Waits for the next line of the app. When the output has ended instead there is no value, and
    // the call throws.
    async nextApp() {
      const [pid, origin, relay] = (await lines.next()).value!.split(" ");
      return { pid: Number(pid), origin: origin as string, relay };
    },
    killServices() {
      // The empty titles leave out the header. For launcher 812, a row such as "812 845 node
      // …/local-services/src/main.ts" yields 845; the app is a child of the launcher too, but its
      // command doesn't match.
      const rows = execFileSync("ps", ["-eo", "ppid=,pid=,args="], { encoding: "utf8" });
      const own = new RegExp(`^ *${launcher.pid} +(\\d+) .*local-services`, "m");
      process.kill(Number(own.exec(rows)![1]), "SIGKILL");
    },
  };
}

/**
 * Any response counts, even one with an error status. Only a failed request gives false.
 */
const isAnswering = (origin: string) => fetch(origin).then(Boolean, () => false);

test("the services outlive a relaunch and their own crash, and end with the app", async () => {
  const { launcher, nextApp, killServices } = startLauncher();
  const first = await nextApp();
  process.kill(first.pid, "SIGUSR2");
  const second = await nextApp();
  expect(second).toMatchObject({ origin: first.origin, relay: first.origin });
  expect(await isAnswering(first.origin)).toBe(true);

  killServices();
  await expect.poll(() => isAnswering(first.origin)).toBe(true);

  process.kill(second.pid, "SIGTERM");
  expect(await once(launcher, "exit")).toEqual([0, null]);
  await expect.poll(() => isAnswering(first.origin)).toBe(false);
});

/** Kills the services and takes their port, before these launchers start new ones. */
async function takePort(
  origin: string,
  ...launchers: ReturnType<typeof startLauncher>[]
): Promise<Server> {
  const other = createServer();
  onTestFinished(() => void other.close());
  const signal = (name: NodeJS.Signals) => {
    for (const { launcher } of launchers) launcher.kill(name);
  };
  const port = Number(new URL(origin).port);
  // A launcher that is stopped can't notice that its services have ended, so none takes the port
  // back first. The signal in `finally` wakes the launchers even when this fails.
  signal("SIGSTOP");
  try {
    for (const { killServices } of launchers) killServices();
    // The port can still be in use just after the kill. `once` then rejects with the server's
    // error, and listening is tried again.
    await untilPasses(() => once(other.listen(port, "127.0.0.1"), "listening"));
  } finally {
    signal("SIGCONT");
  }
  return other;
}

test("the app outlives a program that takes the port of crashed services for a while", async () => {
  const started = startLauncher();
  const { launcher, nextApp } = started;
  const { pid, origin } = await nextApp();
  const other = await takePort(origin, started);
  // The new services ask who is there.
  const [visitor] = await once(other, "connection");
  visitor.destroy();
  // From here the port is free again, so the services are expected back at the old address.
  other.close();
  await expect.poll(() => isAnswering(origin)).toBe(true);
  process.kill(pid, "SIGTERM");
  expect(await once(launcher, "exit")).toEqual([0, null]);
});

test("services whose port stays taken move, and every app that uses them learns where", async () => {
  const first = startLauncher();
  const { nextApp, addressFile } = first;
  // Taking off `address.json`, `local-services` and `tessary` leaves the first launcher's data
  // folder.
  const second = startLauncher(dirname(dirname(dirname(addressFile))));
  const [{ pid, origin }, other] = [await nextApp(), await second.nextApp()];
  expect(other.origin).toBe(origin);
  await takePort(origin, first, second);
  const moved = await nextApp();
  // The same pid shows that the running app was told of the move and not started anew.
  expect(moved).toEqual({ pid, origin: expect.not.stringMatching(origin), relay: moved.origin });
  expect(await isAnswering(moved.origin)).toBe(true);
  expect(await second.nextApp()).toEqual({ ...moved, pid: other.pid });
  // A relaunched app gets no message about the earlier move, so it must find the new address in
  // its environment.
  process.kill(pid, "SIGUSR2");
  expect(await nextApp()).toMatchObject({ origin: moved.origin });
});

test("the app is ended when the services can't come back", async () => {
  const { launcher, nextApp, killServices, addressFile } = startLauncher();
  await nextApp();
  writeFileSync(addressFile, readFileSync(addressFile).subarray(1));
  killServices();
  // The output closes only when the app, which shares it, has ended too.
  expect(await once(launcher, "close")).toEqual([1, null]);
});

test("a program that the app opens gets none of the app's own settings", async () => {
  const folder = temporaryFolder();
  const received = join(folder, "received");
  const opener = join(folder, process.platform === "darwin" ? "open" : "xdg-open");
  // The file is renamed only once it is complete, so the test never reads half of it.
  writeFileSync(opener, `#!/bin/sh\nenv > '${received}.part'; mv '${received}.part' '${received}'`);
  chmodSync(opener, 0o755);
  const app = `${APP}
    process.env.TAVRI_API_BASE_URL = process.env.TESSARY_CLOUD_API_URL;
    await shell.system.openExternal("https://outside.example");`;
  // A relay that is set, even to nothing, belongs to the person, so it is the one name that the
  // opened program should still see.
  const own = { TESSARY_TRACE_RELAY_URL: "", PATH: folder + delimiter + process.env.PATH };
  startLauncher(folder, { app, env: { ...process.env, ...own } });
  await untilPasses(async () => {
    const names = readFileSync(received, "utf8").match(
      /^(TESSARY_[CJT]\w+_URL|TAVRI_\w+|KYR_\w+)=.*/gm,
    );
    expect(names).toEqual(["TESSARY_TRACE_RELAY_URL="]);
  });
});

test("the app ends when its launcher is killed", async () => {
  const { launcher, nextApp } = startLauncher();
  await nextApp();
  // SIGKILL leaves the launcher no chance to end anything itself. "close" waits for the app and
  // the services too, as they hold its output.
  launcher.kill("SIGKILL");
  expect(await once(launcher, "close")).toEqual([null, "SIGKILL"]);
});
