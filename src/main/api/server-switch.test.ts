import { existsSync } from "node:fs";
import { join } from "node:path";
import type { AgentDescriptor } from "@kyr/desktop-protocol/records.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { createDeveloperSettings } from "../settings/developer-settings.ts";
import { createServerSwitch } from "./server-switch.ts";

const OLD = "https://old.example";
const NEW = "https://new.example";
const at = (url: string) => ({ tavriApiBaseUrl: url, authServerUrl: url });

/** A switch on the old server that records its steps. Pages can't be moved to the unreachable servers. */
function createRecordedSwitch(...unreachable: string[]) {
  const folder = temporaryFolder();
  // The store gets this same object, and saving a new server changes the URL in it.
  const env = { TAVRI_API_BASE_URL: OLD };
  const settings = createDeveloperSettings(folder, env, join(folder, "credentials.json"));
  const steps: string[] = [];
  const { save } = createServerSwitch({
    developerSettings: settings,
    auth: { changeServer: async (activate) => void steps.push(await activate()) },
    agentManager: {
      // One job runs and one is idle, so the expected "close a" without "close b" shows that only
      // running jobs are closed.
      listAgents: async () =>
        [
          { id: "a", status: "running" },
          { id: "b", status: "idle-resumable" },
        ] as AgentDescriptor[],
    },
    closeAgent: async (id) => steps.push(`close ${id}`),
    viewerPool: { dispose: () => steps.push("dispose"), attach: () => steps.push("attach") },
    mainWindow: () => ({}) as ShellWindow,
    async movePageEgress(url) {
      // Recorded before the throw, so a refused move still shows up among the steps.
      steps.push(url);
      if (unreachable.includes(url)) throw new Error(`Not to ${url}`);
    },
    // Reads the URL at the time of the call. "rules for" the new server therefore proves that the
    // settings were saved before the rules were installed.
    installViewerHandshakeRules: () => steps.push(`rules for ${env.TAVRI_API_BASE_URL}`),
  });
  return { save, steps, settings };
}

test("closes jobs and views before the pages move, and hands on the new server's sign-in", async () => {
  const { save, steps, settings } = createRecordedSwitch();
  const oldCredentials = settings.credentialsPath;
  // The URL goes in with a trailing slash and comes back without it.
  expect(await save(at(`${NEW}/`))).toHaveProperty("active", at(NEW));
  expect(steps).toEqual([
    "close a",
    "dispose",
    NEW,
    `rules for ${NEW}`,
    "attach",
    settings.credentialsPath,
  ]);
  expect(settings.credentialsPath).not.toBe(oldCredentials);
});

test("saving the active server again only writes the file", async () => {
  const { save, steps, settings } = createRecordedSwitch();
  await save(at(OLD));
  // The one step is the path that the switch hands to the sign-in service. No job was closed and
  // no view disposed.
  expect(steps).toEqual([settings.credentialsPath]);
  expect(existsSync(settings.file)).toBe(true);
});

test.each([
  ["two servers", { ...at(NEW), authServerUrl: OLD }, [], "must use the same server URL", []],
  [
    "a move that fails",
    at(NEW),
    [NEW],
    `Not to ${NEW}`,
    ["close a", "dispose", NEW, OLD, "attach"],
  ],
  ["no way back", at(NEW), [NEW, OLD], `Not to ${OLD}`, ["close a", "dispose", NEW, OLD]],
])("stays on the old server after %s", async (_, value, unreachable, message, expected) => {
  const { save, steps, settings } = createRecordedSwitch(...unreachable);
  await expect(save(value)).rejects.toThrow(message);
  expect(steps).toEqual(expected);
  // A failed save leaves neither a changed server in memory nor a file on disk.
  expect([settings.current().active, existsSync(settings.file)]).toEqual([at(OLD), false]);
});
