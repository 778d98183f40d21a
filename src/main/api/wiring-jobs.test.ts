/*
 * Runs the job and word methods together against temporary folders and an agent manager that
 * starts workers, so the tests can check what is really left on disk. Each test calls setUp for a
 * home of its own and gets the methods back along with the mocks and the recorded launches, saved
 * sessions and events. The tests follow a task from its creation through closing and resuming to
 * its deletion. They check which folders go with it, how often its folder is watched, and which
 * requests are refused before a worker starts.
 */
import { existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { textOfChatMessage } from "@kyr/agent-protocol/projection.ts";
import type { WatchDirectory } from "@kyr/agent-runtime/files/directory-watches.ts";
import { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import type { WatchOptions } from "@kyr/agent-runtime/files/fs-watch.ts";
import { startManager } from "@kyr/agent-runtime/testing/start-manager.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import { isOutsideWorkspace } from "@kyr/desktop-protocol/ipc-errors.ts";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test, vi } from "vitest";
import { createOutsideDocuments } from "../workspaces/external-links.ts";
import { createJobRegister } from "../workspaces/job-register.ts";
import { WordKeeper } from "../workspaces/word-keeper.ts";
import { withAnsweringFolders } from "./answering-folders.ts";
import { createWiringContext } from "./wiring-context.ts";
import { createJobMethods } from "./wiring-jobs.ts";
import { createWordMethods } from "./wiring-words.ts";

/** The methods over real folders and processes, for a person who is signed in. */
function setUp(workerOptions: { bin?: string } = {}, watches: WatchOptions = {}) {
  // A new home for each call keeps the state folders, the scratch folders and the secrets of one
  // test out of the next.
  const home = temporaryFolder();
  const harnessPaths = resolveHarnessPaths({ VELTRANE_HARNESS_HOME: join(home, "harness") });
  const secrets = join(home, "secrets");
  const events: DesktopEvent[] = [];
  // The manager works with these same arrays: a test can push to `saved` to make a session known,
  // or empty `launches` to count only the starts that follow.
  const { manager: agentManager, launches, saved } = startManager({}, workerOptions);
  const workspaceScratchByRoot = new Map<string, string>();
  const services = {
    harnessPaths,
    jobRegister: createJobRegister(harnessPaths.state.docbundlesDir),
    agentManager,
    wordKeeper: new WordKeeper(join(harnessPaths.state.sessionsDir, "drafts"), () => {}),
    workspaceScratchByRoot,
    fsBroker: new FsBroker({
      isLinkedRoot: () => false,
      scratchFor: () => undefined,
      ...watches,
    }),
    auth: { assertSignedIn: vi.fn(async () => {}) },
    confirmDeletion: vi.fn(async () => true),
    modelAuth: { assertAvailable: async () => {}, authFile: () => harnessPaths.config.authFile },
    outsideDocuments: createOutsideDocuments(() => [secrets]),
    sampleAgreementPath: resolve("resources/samples/Sample agreement.docx"),
    // Events are only collected here, in the order they were sent, and a test empties the array
    // when it wants to see just the later ones.
    broadcast: (event: DesktopEvent) => events.push(event),
  };
  const context = createWiringContext(services);
  // The cast is needed because only the job and word methods are present. Any other method of
  // DesktopApi is undefined at run time, although the type offers it.
  const api = {
    ...createJobMethods(services, context),
    ...createWordMethods(services, context),
  } as DesktopApi;
  return {
    ...withAnsweringFolders(api, context.workspaceRootByAgent),
    auth: services.auth,
    confirmDeletion: services.confirmDeletion,
    context,
    launches,
    saved,
    events,
    secrets,
    workspaceScratchByRoot,
    state: harnessPaths.state,
  };
}

/**
 * Throws while the chat is empty or ends with the person's own message. Inside `eventually` that
 * counts as a failed try, so the tests can wait for an answer that is still being written.
 */
async function lastAnswer(api: ReturnType<typeof setUp>, agentId: string): Promise<string> {
  const chat = await api.getChat(agentId);
  const last = chat.at(-1);
  if (last?.role !== "assistant") throw new Error("There is no answer yet.");
  return textOfChatMessage(last);
}

// Covers both halves of askToKeepJob: which files count as documents, and how the person's answer
// is turned into the result.
test("the person is asked before documents are deleted that only a task has", async () => {
  const api = setUp();
  const { id, workspaceRoot } = await api.createAgent({ title: "Sample", sampleAgreement: true });
  const scratch = join(api.state.scratchDir, id);
  // Neither a web page nor an empty .DS_Store counts as a document, and the sample agreement is
  // still unchanged, so there is nothing to ask about.
  putFile(join(scratch, "overview.html"), "A page");
  putFile(join(scratch, ".DS_Store"), "");
  expect(await api.askToKeepJob(id)).toBe(false);
  expect(api.confirmDeletion).not.toHaveBeenCalled();

  // Now two documents exist only in this task: a letter in a subfolder of the scratch folder, and
  // the sample, which counts once its content differs.
  putFile(join(scratch, "letters/Cover letter.docx"), "Dear Ann");
  writeFileSync(join(workspaceRoot, "Sample agreement.docx"), "Changed");
  // The mocked dialog agrees to the deletion by default, and agreement to delete means false for
  // "keep".
  expect(await api.askToKeepJob(id)).toBe(false);
  // From here on the dialog refuses, so a question that is asked gives true.
  api.confirmDeletion.mockResolvedValue(false);
  expect(await api.askToKeepJob(id)).toBe(true);
  const documents = [join("letters", "Cover letter.docx"), "Sample agreement.docx"];
  expect(api.confirmDeletion).toHaveBeenCalledWith("Sample", documents);

  // The dialog would still refuse, so the false below shows that nobody was asked: documents in a
  // folder of the person's own don't count, as that folder outlives the task.
  const own = temporaryFolder();
  putFile(join(own, "Lease.docx"), "Mine");
  const job = await api.createAgent({ title: "Own", workspaceRoot: own });
  expect(await api.askToKeepJob(job.id)).toBe(false);
});

// The workspace and the scratch folder are separate places, but both are reported under the
// workspace root and both are gone after deleteJob.
test("a task without a folder gets one, which is watched and ends with the task", async () => {
  const api = setUp();
  const { id, workspaceRoot: root } = await api.createAgent({ title: "New" });
  const scratch = join(api.state.scratchDir, id);
  expect(api.workspaceScratchByRoot.get(root)).toBe(scratch);

  for (const folder of [root, scratch]) {
    // Without this, the event from the first folder would satisfy the check for the second one.
    api.events.length = 0;
    writeFileSync(join(folder, "notes.md"), "text");
    await eventually(() =>
      expect(api.events).toContainEqual({ type: "fs-changed", agentId: id, root }),
    );
  }

  await api.deleteJob(id);
  expect([existsSync(root), existsSync(scratch)]).toEqual([false, false]);
  // The scratch folder's entry and the root's registration must go too, or a deleted task would
  // still resolve to a folder that no longer exists.
  expect(api.workspaceScratchByRoot.size).toBe(0);
  expect(() => api.context.requireWorkspaceRoot(id)).toThrow(
    `no workspace root registered for agent ${id}`,
  );
});

// Either key alone is enough for a refusal. The paths need not exist, because the request is
// turned down for having the key, before anything looks at the disk.
test.each([{ workspaceRoot: "/contracts" }, { documents: ["/contracts/lease.pdf"] }])(
  "a sample task refuses %j",
  async (place) => {
    const api = setUp();
    await expect(
      api.createAgent({ title: "Try", sampleAgreement: true, ...place }),
    ).rejects.toThrow("A sample task must use its own workspace.");
    // The refusal comes before the manager is asked, so no worker was started.
    expect(api.launches).toEqual([]);
  },
);

test("a folder of the person's own outlives its task", async () => {
  const api = setUp();
  const workspaceRoot = temporaryFolder();
  const { id } = await api.createAgent({ title: "Own", workspaceRoot });
  // Closing ends the agent but keeps the root registered, so the bundle service can still be had,
  // and it is the same object on each call. Only the deletion takes the registration away.
  await api.closeAgent(id);
  const bundles = api.context.bundleServiceForAgent(id);
  expect(api.context.bundleServiceForAgent(id)).toBe(bundles);
  await api.deleteJob(id);
  expect(() => api.context.bundleServiceForAgent(id)).toThrow("no workspace root registered");
  expect(existsSync(workspaceRoot)).toBe(true);
});

// The folder belongs to whichever tasks still use it, so it goes with the last of them and not
// with the one it was made for.
test("a folder that the app made stays while another task works in it", async () => {
  const api = setUp();
  const { id, workspaceRoot: root } = await api.createAgent({ title: "First" });
  // The second task exists only as a saved session in the same folder. It has no running agent,
  // yet it must be enough to keep the folder.
  api.saved.push({
    agentId: "second",
    sessionPath: "second",
    workspaceRoot: root,
    title: "Second",
    lastActivityAt: 1,
  });

  // The first task's own scratch folder goes at once, while the shared root stays and is now
  // paired with the scratch folder of the second task.
  await api.deleteJob(id);
  expect(existsSync(root)).toBe(true);
  expect(existsSync(join(api.state.scratchDir, id))).toBe(false);
  expect(api.workspaceScratchByRoot.get(root)).toBe(join(api.state.scratchDir, "second"));

  await api.deleteJob("second");
  expect(existsSync(root)).toBe(false);
});

test("whatever is asked of a task that is being resumed waits for that", async () => {
  const api = setUp();
  const { id } = await api.createAgent({ title: "A", workspaceRoot: temporaryFolder() });
  await api.closeAgent(id);
  // Drops the launch made by createAgent, so that the count below is that of the resume alone.
  api.launches.length = 0;

  // Neither promise is awaited yet, so the chat and the prompt below arrive while the resume is
  // under way. Two resumes must end in one launch and give the very same descriptor object.
  const resumed = [api.resumeAgent(id), api.resumeAgent(id)];
  expect(await api.getChat(id)).toEqual([]);
  await api.sendPrompt(id, "say hello");
  expect(api.launches).toHaveLength(1);
  expect(await resumed[0]).toBe(await resumed[1]);
  await eventually(async () => expect(await lastAnswer(api, id)).toBe("hello"));
});

// A message waits for the resume but doesn't inherit its error: it goes on to the manager and
// fails there with an error about the unknown agent.
test("after a resume that failed, a message gets the refusal of its own", async () => {
  const api = setUp();
  const resumed = api.resumeAgent("gone");
  const sent = api.sendPrompt("gone", "hello");
  await expect(resumed).rejects.toThrow("could not be restored");
  await expect(sent).rejects.toThrow("no agent registered with id gone");
});

test("the sample task has its document before the agent starts", async () => {
  const api = setUp();
  const { workspaceRoot } = await api.createAgent({ title: "Sample", sampleAgreement: true });
  expect(workspaceRoot).toMatch(/\/job-sample-[^/]+$/);
  // The mode also holds the file type, which the mask removes: 0o100600 & 0o777 is 0o600, so only
  // the owner may read and write the copy.
  const { mode } = statSync(join(workspaceRoot, "Sample agreement.docx"));
  expect(mode & 0o777).toBe(0o600);
});

// The second entry of each row is a function, so that its temporary document is made when the test
// runs and not while the tests are being collected.
test.each([
  ["the folder made for it", () => ({})],
  [
    "the folder of links to its documents",
    () => {
      const document = join(temporaryFolder(), "a.pdf");
      writeFileSync(document, "%PDF-1.7");
      return { documents: [document] };
    },
  ],
])("a task that can't start leaves nothing of %s behind", async (_, purpose) => {
  // The worker's script doesn't exist, so the start fails once the manager tries to launch it.
  const api = setUp({ bin: join(temporaryFolder(), "missing.mjs") });
  await expect(api.createAgent({ title: "New", ...purpose() })).rejects.toThrow("missing.mjs");
  // Either parent folder may never have been made, and readdirSync would throw on a missing one.
  const made = [api.state.jobWorkspacesDir, api.state.addedFilesDir].flatMap((folder) =>
    existsSync(folder) ? readdirSync(folder) : [],
  );
  expect(made).toEqual([]);
});

test("a task whose folders can't be followed is closed again", async () => {
  const api = setUp();
  // A plain file now stands where the scratch folders should go, so no folder can be made below it
  // and attaching the watch fails.
  putFile(api.state.scratchDir, "no folder");
  await expect(api.createAgent({ title: "New" })).rejects.toThrow("scratch");
  // The failed creation must leave neither an agent running that no page knows of, nor its
  // workspace folder.
  expect((await api.listAgents()).filter(({ status }) => status === "running")).toEqual([]);
  expect(readdirSync(api.state.jobWorkspacesDir)).toEqual([]);
});

test("the folder of a task is followed once, also while its agent can't start", async () => {
  const workspaceRoot = temporaryFolder();
  const watches = new Set<Parameters<WatchDirectory>[2]>();
  // Keeps one listener for each open watch on the workspace and drops it on close, so the size of
  // the set is the number of watches now open. Watches on other folders are ignored.
  const watchImpl: WatchDirectory = (directory, _, listener) => {
    if (directory === workspaceRoot) watches.add(listener);
    return { on() {}, close: () => watches.delete(listener) };
  };
  const api = setUp({}, { watchImpl, nativeRecursiveWatch: true });
  const { id } = await api.createAgent({ title: "A", workspaceRoot });
  // Sends one change through each open watch and counts the reports that reach the pages. A folder
  // followed twice would give 2 instead of 1.
  const reportsOfChange = async () => {
    api.events.length = 0;
    const reports = () => api.events.filter(({ type }) => type === "fs-changed");
    for (const change of watches) change("change", "a.md");
    await eventually(() => expect(reports()).not.toEqual([]));
    return reports().length;
  };
  await api.closeAgent(id);
  expect(watches.size).toBe(0);
  // Refuses just the next sign-in check, so the first resume fails before the manager is asked and
  // the second one succeeds.
  api.auth.assertSignedIn.mockRejectedValueOnce(new Error("Sign in first."));
  await expect(api.resumeAgent(id)).rejects.toThrow("Sign in first.");
  // The folder is followed although the agent didn't start, so the pages still learn of changes in
  // it.
  expect(await reportsOfChange()).toBe(1);
  await api.resumeAgent(id);
  // The successful resume takes over from the watch that the failed one left, and doesn't add a
  // second.
  expect(await reportsOfChange()).toBe(1);
});

test("a task works without being followed when the system's watches are used up", async () => {
  // Throws what Linux gives when its limit of file watchers is reached. Creating the task, getting
  // an answer and deleting it must all work without a watch.
  const watchImpl = () => {
    const message = "ENOSPC: System limit for number of file watchers reached";
    throw Object.assign(new Error(message), { code: "ENOSPC" });
  };
  const api = setUp({}, { watchImpl });
  const { id } = await api.createAgent({ title: "New" });
  await api.sendPrompt(id, "say hello");
  await eventually(async () => expect(await lastAnswer(api, id)).toBe("hello"));
  await api.deleteJob(id);
});

test("a task can't be started in the folder of another one, nor where secrets lie", async () => {
  const api = setUp();
  const { workspaceRoot: taken } = await api.createAgent({ title: "New" });
  const secret = join(api.secrets, "keys");
  // The parent is made too, since setUp only names the secrets folder and doesn't create it.
  mkdirSync(secret, { recursive: true });
  // Each rejection is turned into a value, so that both can be compared at once. A task that was
  // wrongly created would have no message and show up as false in the list.
  const refusals = await Promise.all(
    [taken, secret].map((workspaceRoot) =>
      api.createAgent({ title: "Other", workspaceRoot }).catch((error: Error) => error),
    ),
  );
  expect(refusals.map((error) => "message" in error && error.message)).toEqual([
    "This folder belongs to an existing task. Open that task or choose a different folder.",
    "keys is in a location Tessary keeps from its tools. Choose a different folder.",
  ]);
  // The pages must be able to recognise both refusals by their kind, not only by their wording.
  expect(refusals.every(isOutsideWorkspace)).toBe(true);
  // The one launch is that of the first task, so neither refused request got as far as a worker.
  expect(api.launches).toHaveLength(1);
});
