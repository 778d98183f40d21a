/*
 * Runs the desk methods on a real temporary folder with a real context, while the dialogs, the
 * agent manager and the thumbnails are stubs. The stubs close over the jobs and events arrays that
 * setUp returns, so a test adds a stored job by pushing to one and reads broadcasts from the
 * other. Each test calls setUp itself and shares no state with the others.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { AgentDescriptor } from "@kyr/desktop-protocol/records.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { createOutsideDocuments } from "../workspaces/external-links.ts";
import { createJobRegister } from "../workspaces/job-register.ts";
import { createWiringContext } from "./wiring-context.ts";
import { createDeskMethods } from "./wiring-desk.ts";

/** The methods over a folder that the picker offers through a link. */
function setUp() {
  const home = temporaryFolder();
  const folder = join(home, "contracts");
  const link = join(home, "link");
  const secrets = join(home, "secrets");
  mkdirSync(join(folder, "old"), { recursive: true });
  mkdirSync(secrets);
  for (const name of ["lease.pdf", "old/offer.pdf"]) writeFileSync(join(folder, name), "");
  writeFileSync(join(secrets, "key.pdf"), "");
  // Lies in the folder by name, but leads into the folder that outsideDocuments is told to deny.
  symlinkSync(join(secrets, "key.pdf"), join(folder, "key.pdf"));
  symlinkSync(folder, link);
  const jobs: AgentDescriptor[] = [];
  const events: DesktopEvent[] = [];
  const harnessPaths = resolveHarnessPaths({ VELTRANE_HARNESS_HOME: join(home, "harness") });
  const services = {
    harnessPaths,
    jobRegister: createJobRegister(harnessPaths.state.docbundlesDir),
    fsBroker: new FsBroker({ isLinkedRoot: () => false, scratchFor: () => undefined }),
    outsideDocuments: createOutsideDocuments(() => [secrets]),
    agentManager: { listAgents: async () => jobs, refreshGrantsBeforeNextTurn: () => {} },
    // The picker answers with the link, so a root equal to the real folder shows that
    // chooseWorkspaceRoot resolved it.
    chooseDirectory: async () => link,
    chooseDocumentFile: async () => null,
    renderThumbnail: async (path: string) => `thumbnail of ${path}`,
    sampleAgreementPath: "",
    openExternalLink: async () => {},
    broadcast: (event: DesktopEvent) => void events.push(event),
  };
  const context = createWiringContext(services);
  return { api: createDeskMethods(services, context), context, home, folder, link, jobs, events };
}

test("a link with the whole path of a document of the job opens that very document", async () => {
  const { api, context, home, folder, link, events } = setUp();
  writeFileSync(join(home, "other.pdf"), "");
  // The job's root is the link, while the first target names the real folder. Both spellings have
  // to come out as paths relative to the root.
  context.workspaceRootByAgent.set("a", link);
  const targets = [join(folder, "old/offer.pdf"), join(link, "lease.pdf"), join(home, "other.pdf")];
  // Opened one after another, so the events arrive in the order of the targets.
  for (const target of targets) await api.openExternalLink(target, "a");
  const type = "external-document-open-requested";
  expect(events).toEqual([
    { type, agentId: "a", docPath: "old/offer.pdf", readOnly: false },
    { type, agentId: "a", docPath: "lease.pdf", readOnly: false },
    { type, agentId: "a", docPath: join(home, "other.pdf"), readOnly: true },
  ]);
});

test("a folder is listed once the person has chosen it, and only by its real path", async () => {
  const { api, folder, link } = setUp();
  await expect(api.deskListing(folder, undefined)).rejects.toThrow(
    `deskListing: ${folder} is not a folder the person chose or a task works in`,
  );
  expect(await api.chooseWorkspaceRoot()).toBe(folder);
  // The one folder counted is "old".
  expect((await api.deskListing(folder, undefined)).summary.folderCount).toBe(1);
  // Known folders are compared as plain strings, and only the real path was remembered.
  await expect(api.deskListing(link, undefined)).rejects.toThrow("is not a folder");
});

test("a stored job's folder is listed, and only what it showed gets a thumbnail", async () => {
  const { api, folder, jobs } = setUp();
  const thumbnail = (name: string) => api.documentThumbnail(join(folder, name));
  const stored = { status: "idle-resumable", lastActivityAt: 0, seen: true } as const;
  // A job that listAgents reports makes its folder known, without the picker.
  jobs.push({ ...stored, id: "1", title: "Lease", workspaceRoot: folder });
  await expect(thumbnail("lease.pdf")).rejects.toThrow("is not a document this app listed");

  // Names a document that does not exist yet. Listing remembers only files that are not missing,
  // so later.pdf stays refused even after it has been written.
  await api.deskListing(folder, { documents: ["later.pdf"] });
  writeFileSync(join(folder, "later.pdf"), "");
  expect(await thumbnail("old/offer.pdf")).toBe(`thumbnail of ${folder}/old/offer.pdf`);
  await expect(thumbnail("later.pdf")).rejects.toThrow("is not a document this app listed");
  // No message is expected here, so a refusal by the list of known files and one by resolvePreview
  // both satisfy it.
  await expect(thumbnail("key.pdf")).rejects.toThrow();
});
