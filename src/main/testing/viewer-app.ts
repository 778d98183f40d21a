import assert from "node:assert";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { type LocalServices, startLocalServices } from "@kyr/local-services/start.ts";
import { ALL_SCOPES } from "@kyr/local-services/testing/visitor.ts";
import { defaultTavriCredentialsPath } from "@kyr/tavri-auth/credentials.ts";
import { configFor, storeExpired } from "@kyr/tavri-auth/testing/sign-in.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import type { Frame } from "playwright-core";
import { createDeveloperSettings } from "../settings/developer-settings.ts";
import { type RunningApp, startApp } from "./running-app.ts";

/** The running app with a signed-in person and a folder of documents that its picker chooses. */
export interface SignedInApp extends RunningApp {
  services: LocalServices;
  folder: string;
}

/** Starts the app and the local cloud. Closing the app closes both. */
export async function startSignedInApp(
  documents: Record<string, Uint8Array>,
): Promise<SignedInApp> {
  const services = await startLocalServices({ dataFolder: temporaryFolder() });
  const folder = temporaryFolder();
  for (const [name, bytes] of Object.entries(documents)) writeFileSync(join(folder, name), bytes);
  const env = {
    TESSARY_CLOUD_API_URL: services.origin,
    TESSARY_JUDGE_URL: services.origin,
    XDG_CONFIG_HOME: temporaryFolder(),
    KYR_AUTOMATION_PICK: folder,
  };
  const defaultPath = defaultTavriCredentialsPath(env);
  const serverEnv = { TAVRI_API_BASE_URL: services.origin, AUTH_SERVER_URL: services.origin };
  const { credentialsPath } = createDeveloperSettings(temporaryFolder(), serverEnv, defaultPath);
  await storeExpired(
    { ...configFor(services.origin), credentialsPath },
    { scopes: ALL_SCOPES.split(" ") },
  );
  const app = await startApp(env);
  // Finds the stored credentials, and connects the models of the account.
  await app.page.evaluate(() => kyrIpc.startSignin());
  await eventually(async () =>
    assert.ok((await app.page.evaluate(() => kyrIpc.listModelOptions())).length),
  );
  async function close(): Promise<void> {
    await app.close();
    await services.close();
  }
  return { ...app, services, folder, close };
}

/** Creates a job in the app's folder without the screens, and returns its id. */
export function createJob({ page }: RunningApp): Promise<string> {
  return page.evaluate(async () => {
    const workspaceRoot = (await kyrIpc.chooseWorkspaceRoot())!;
    return (await kyrIpc.createAgent({ title: "Documents", workspaceRoot })).id;
  });
}

/** Waits for the content frame of the newest PDF viewer, with its first page drawn. */
export async function pdfViewerFrame({ window }: RunningApp): Promise<Frame> {
  return eventually(async () => {
    const frame = window.frames().findLast((each) => each.parentFrame()?.url().includes("viewer="));
    if (await frame?.locator(".textLayer span").count()) return frame!;
    throw new Error("No PDF viewer shows a page.");
  });
}
