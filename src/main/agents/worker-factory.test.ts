/*
 * Starts real processes through the worker factory and looks at what they received. A small
 * program takes the harness's place and writes its arguments, folder and environment to a file,
 * which the tests read back and compare with the services the factory was given. The tests also
 * follow the table of live callers, which should hold an entry only while a process runs, and
 * check how failed starts and crashes are reported.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { RUN_AS_SCRIPT_ENV } from "@kyr/agent-protocol/harness-launch.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { VudApiKeyService } from "../account/vud-api-key-service.ts";
import { createDeveloperSettings } from "../settings/developer-settings.ts";
import { createPrivacyPreferences } from "../settings/privacy-preferences.ts";
import { createSandboxPreferences } from "../settings/sandbox-preferences.ts";
import { createWorkerFactory, type WorkerServices } from "./worker-factory.ts";

/**
 * What the program wrote down about its own start, as parsed from its file.
 */
interface Told {
  args: string[];
  cwd: string;
  env: Record<string, string>;
}

const APP_INFO = {
  name: "Tessary",
  version: "1.2.3",
  packaged: false,
  platform: "linux",
  arch: "x64",
  osVersion: "1",
  shellVersion: "1",
  chromiumVersion: "1",
  runtimeVersion: "1",
  harnessHome: "/home",
};
const IDENTITY = { subject: "u1", organizationId: "o1", email: "ann@example.com" };

/** A harness that records its arguments and environment, and ends when it is asked to. */
const PROGRAM = `import { renameSync, writeFileSync } from "node:fs";
  const told = { args: process.argv.slice(2), cwd: process.cwd(), env: process.env };
  writeFileSync(process.env.TOLD + ".part", JSON.stringify(told));
  renameSync(process.env.TOLD + ".part", process.env.TOLD);
  process.stdin.once("data", () => process.exit());`;

let folder: string;
let workspaceRoot: string;

// Every test gets its own folder and a fresh copy of the program, so a test may overwrite the
// program or add credential files without touching the others.
beforeEach(() => {
  folder = temporaryFolder();
  workspaceRoot = join(folder, "workspace");
  mkdirSync(workspaceRoot);
  writeFileSync(join(folder, "program.mjs"), PROGRAM);
  // Stubbed in the test's own environment, which the worker inherits; that is how the program
  // learns where to write.
  vi.stubEnv("TOLD", join(folder, "told.json"));
  // A key set on the machine that runs the tests would win over the one stored in vud.json.
  vi.stubEnv("ZADUVODO_API_KEY", undefined);
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
});

afterEach(() => {
  vi.unstubAllEnvs();
});

/**
 * Complete services for a signed-out person and an app that isn't packaged. The preference stores
 * and the key service are real ones that work on the test's folder, so a test can set them up by
 * writing files there.
 */
function services(overrides: Partial<WorkerServices> = {}): WorkerServices {
  return {
    appInfo: APP_INFO,
    runtimeDir: null,
    toolsDir: undefined,
    appBundleDir: undefined,
    sandbox: createSandboxPreferences(folder),
    privacy: createPrivacyPreferences(folder),
    developerSettings: createDeveloperSettings(folder, {}, join(folder, "credentials.json")),
    vudApiKey: new VudApiKeyService({ credentialFile: join(folder, "vud.json") }),
    auth: { currentStatus: () => ({ signedIn: false, required: true }) },
    traceEndpoint: { baseUrl: "https://traces.example" },
    shareChatsEnabled: () => true,
    liveCallers: new Map(),
    workspaceRootByAgent: new Map(),
    harnessBin: () => join(folder, "program.mjs"),
    liveDocumentSocket: () => undefined,
    onCrash() {},
    releaseLocksOf() {},
    onMcpSkipped() {},
    ...overrides,
  };
}

/**
 * Runs a process to its end, and returns what it was started with and its entry in the caller
 * table.
 */
async function run(parts: WorkerServices, options: { resume?: boolean; unsafe?: boolean } = {}) {
  const launch = { title: "Leases", workspaceRoot, thinkingLevel: "low", ...options };
  const worker = await createWorkerFactory(parts)("job-1", launch);
  // Copied while the process still runs, because its entry is gone from the table once the worker
  // is disposed.
  const callers = [...parts.liveCallers];
  const file = join(folder, "told.json");
  // The program writes under another name and then renames, so once the file exists it is complete
  // and can be parsed.
  await eventually(() => expect(existsSync(file)).toBe(true));
  const told: Told = JSON.parse(readFileSync(file, "utf8"));
  // The program exits at the first data on its stdin, so it ends when the worker asks it to.
  await worker.dispose();
  return { ...told, callers };
}

test("a new task of an installed app gets its sandbox, the app's places and the person's name", async () => {
  const parts = services({
    appInfo: { ...APP_INFO, packaged: true },
    liveDocumentSocket: () => "/data/live.sock",
    runtimeDir: "/app/runtime",
    toolsDir: "/app/tools",
    appBundleDir: "/App.app/Contents",
    auth: { currentStatus: () => ({ signedIn: true, required: true, identity: IDENTITY }) },
  });
  // Changed after the services were built but before the start, which works because the
  // environment is put together for each process.
  parts.sandbox.update({ certificateService: true });
  writeFileSync(join(folder, "vud.json"), '{"apiKey":"judge-key"}');
  const { args, cwd, env, callers } = await run(parts);

  // Splitting at spaces gives the right list only while neither the title nor the temporary path
  // contains one.
  expect(args).toEqual(
    `run --mode worker --job-id job-1 --workdir ${workspaceRoot} --create --title Leases --thinking-level low`.split(
      " ",
    ),
  );
  expect(cwd).toBe(workspaceRoot);
  // The token in the process's environment is the key of its entry in the table, which ties a
  // caller to its task and folder.
  expect(callers).toEqual([[env.VELTRANE_LIVE_CALLER, { agentId: "job-1", workspaceRoot }]]);
  // The two tables differ in lifetime: the caller's entry ends with the process, while the task's
  // folder stays known.
  expect(parts.liveCallers.size).toBe(0);
  expect([...parts.workspaceRootByAgent]).toEqual([["job-1", workspaceRoot]]);
  // Checks only the variables named here; the process inherits many others from the test run.
  expect(env).toMatchObject({
    TESSARY_HARNESS_DIAGNOSTICS: "1",
    VELTRANE_UNSAFE_MODE: "0",
    VELTRANE_SANDBOX_REQUIRED: "1",
    VELTRANE_SANDBOX_CERTIFICATE_SERVICE: "1",
    VELTRANE_ALSO_DENY_WRITE: join(folder, "sandbox.json"),
    VELTRANE_LIVE_HOST: "/data/live.sock",
    VELTRANE_DOC_RUNTIME: "/app/runtime",
    VELTRANE_SEARCH_TOOLS_DIR: "/app/tools",
    VELTRANE_APP_BUNDLE: "/App.app/Contents",
    VELTRANE_TAVRI_CREDENTIALS_PATH: join(folder, "credentials.json"),
    ZADUVODO_API_KEY: "judge-key",
    TESSARY_TRACE_ACCOUNT_EMAIL: "ann@example.com",
    LANGFUSE_TRACING_ENVIRONMENT: "production",
    LANGFUSE_USER_ID: "u1",
    TESSARY_LANGFUSE_BASE_URL: "https://traces.example",
    TESSARY_PRIVACY_FILE: join(folder, "privacy.json"),
    VELTRANE_DOC_AUTHOR: "AI - ann@example.com",
    [RUN_AS_SCRIPT_ENV]: "1",
  });
});

test("what the app itself inherited goes on to the agent only where that is meant", async () => {
  // Names that must not reach the process by inheritance. In the overrides an undefined value
  // deletes a variable, as with the sandbox flag, which is undefined here because the app isn't
  // packaged and the task is unsafe.
  const removed = [
    "VELTRANE_SANDBOX_REQUIRED",
    "VELTRANE_SEARCH_TOOLS_DIR",
    "VELTRANE_APP_BUNDLE",
    "TESSARY_TRACE_ACCOUNT_EMAIL",
    "LANGFUSE_USER_ID",
    "LANGFUSE_BASE_URL",
    "LANGFUSE_PUBLIC_KEY",
    "LANGFUSE_SECRET_KEY",
    "VELTRANE_DOC_AUTHOR",
  ];
  // Names for which the overrides have no entry in this setup, so the app's own value passes
  // through: there is no socket and no runtime folder, and a judge key in the environment keeps
  // the stored one from being used.
  const kept = [
    "VELTRANE_LIVE_HOST",
    "VELTRANE_LIVE_CALLER",
    "VELTRANE_DOC_RUNTIME",
    "ZADUVODO_API_KEY",
  ];
  for (const name of [...removed, ...kept]) vi.stubEnv(name, "inherited");
  const parts = services({ shareChatsEnabled: () => false });
  // The stored key is there to be ignored: the process should see "inherited", not "judge-key".
  writeFileSync(join(folder, "vud.json"), '{"apiKey":"judge-key"}');
  const { args, env, callers } = await run(parts, { resume: true, unsafe: true });

  // The launch still carries the title "Leases", but a resumed task already exists, so neither
  // flag is passed.
  expect(args).not.toContain("--create");
  expect(args).not.toContain("--title");
  // The caller is entered in the table even when no socket is being served.
  expect(callers).toHaveLength(1);
  expect(Object.keys(env).filter((name) => removed.includes(name))).toEqual([]);
  expect(kept.map((name) => env[name])).toEqual(kept.map(() => "inherited"));
  // With sharing off, the trace address becomes the word "off", although the services do name an
  // endpoint.
  expect(env).toMatchObject({
    VELTRANE_UNSAFE_MODE: "1",
    LANGFUSE_TRACING_ENVIRONMENT: "development",
    TESSARY_LANGFUSE_BASE_URL: "off",
  });
});

test("a process that was never started is no caller", async () => {
  const parts = services({
    harnessBin: () => {
      throw new Error("no bundle");
    },
  });
  const start = createWorkerFactory(parts);
  await expect(start("a", { title: "", workspaceRoot })).rejects.toThrow("no bundle");
  // Whatever the failed start had entered, no token may stay in the table without a process behind
  // it.
  expect(parts.liveCallers.size).toBe(0);
});

test("a task whose folder is gone fails with that reason", async () => {
  const start = createWorkerFactory(services());
  // Only the start of the message is compared, since the path that follows differs from run to
  // run.
  await expect(start("a", { title: "", workspaceRoot: join(folder, "gone") })).rejects.toThrow(
    "The folder of this task is gone: ",
  );
});

test("a crash is reported with the current choice about traces", async () => {
  // Replaces the usual program with one that exits at once, with a code other than zero and
  // without being asked to.
  writeFileSync(join(folder, "program.mjs"), "process.exit(3)");
  const onCrash = vi.fn();
  let shares = true;
  const start = createWorkerFactory(services({ onCrash, shareChatsEnabled: () => shares }));
  await start("a", { title: "", workspaceRoot });
  // Changed after the start, so the false in the last assertion shows that the choice is read when
  // the crash happens, not when the process began.
  shares = false;
  await eventually(() => expect(onCrash).toHaveBeenCalled());
  expect(onCrash).toHaveBeenCalledWith("a", expect.objectContaining({ code: 3 }), false);
});
