/*
 * Checks how open documents hold up when a page, an agent and other programs work on the same
 * files. `start` gives a test its folder and job in a shared app, and the helpers for writers and
 * citations build on it. The agent's moves are scripted in its prompt, so tool calls and citations
 * are known beforehand and can be compared with the page and the disk. The headless tests launch
 * an app of their own and follow its output, and one calls it over a socket.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { parseWorkspaceCitation } from "@kyr/agent-protocol/citation-link.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { groundingStateOf } from "@kyr/desktop-protocol/grounding.ts";
import { LiveHost } from "@kyr/harness-program/app/live-host.ts";
import { changesOf, open } from "@kyr/inkwright-engine/testing/documents.ts";
import { docxOf, paragraph as wordParagraph } from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { startLocalServices } from "@kyr/local-services/start.ts";
import { tokensOf } from "@kyr/local-services/testing/visitor.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterAll, expect, onTestFailed, onTestFinished, test } from "vitest";
import { DOCUMENT_RUNTIME_FOLDER } from "../../../scripts/document-runtime.mjs";
import { callTool, killHarness, runTurn } from "../testing/agent-turns.ts";
import { type PlainApp, type PlainPage, startOver, startPlainApp } from "../testing/plain-page.ts";
import { launchApp } from "../testing/running-app.ts";

/**
 * These two exist in the page, not in the test. Functions given to `page.evaluate` run there and
 * can name them, but values of the test must be passed in as arguments.
 */
declare const kyrIpc: DesktopClient;
declare const plain: PlainPage;

/** The scripted program runs from its sources, beside which no runtime is staged. */
const DOCUMENT_RUNTIME = join(import.meta.dirname, "../../..", DOCUMENT_RUNTIME_FOLDER);

/** The cloud of this file's tests, which also judges citations. */
const services = await startLocalServices({ dataFolder: temporaryFolder() });
/**
 * The local services issue this token, and `start` hands it to the app as the key that goes with
 * their address.
 */
const { access_token: judgeKey } = await tokensOf(services.origin);

/** The app that the tests of this file share. */
let shared: PlainApp | undefined;

afterAll(async () => {
  // The app goes before the services it talks to. It is undefined if none was started or a failed
  // test has closed it.
  await shared?.close();
  await services.close();
});

/** Gives the running test a page and a job of its own, in a folder with these files. */
async function start(files: Record<string, string | Uint8Array>) {
  const folder = temporaryFolder();
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  // The first test launches the app and later ones start over in it, so the environment below is
  // set at a launch only.
  const app = shared
    ? await startOver(shared, folder)
    : await startPlainApp(folder, {
        ZADUVODO_BASE_URL: services.origin,
        ZADUVODO_API_KEY: judgeKey,
        VELTRANE_DOC_RUNTIME: DOCUMENT_RUNTIME,
      });
  shared = app;
  // A failed test can leave the app in any state. Forgetting it makes the next test launch a new
  // one.
  onTestFailed(async () => {
    shared = undefined;
    await app.close();
  });
  return { ...app, folder };
}

/** Three writers of one file. Each adds numbered lines above its last line, "END". */
async function startWriters() {
  const app = await start({ "notes.md": "END" });
  const { page, agentId } = app;
  const file = join(app.folder, "notes.md");
  const disk = () => readFileSync(file, "utf8");
  const editor = () => page.evaluate(() => plain.editor);
  const open = () => page.evaluate((id) => plain.open(id, "notes.md"), agentId);
  // "END" stays the last line, so the next writer finds its place again. The agent and the other
  // program insert their lines in the same way.
  const type = (line: string) =>
    page.evaluate((line) => {
      plain.editor.text = plain.editor.text.replace("END", `${line}\nEND`);
    }, line);
  // Lines that must be on disk from now on. A line typed in the page waits in `typed` until a save
  // or an agent's edit has carried it there.
  const accepted: string[] = [];
  // Counts how often the less common cases came up, so that a run which never met them can't pass.
  const seen = { conflicts: 0, agentEdits: 0, agentRefusals: 0 };
  let typed: string[] = [];

  /** Whether a save by the page would overwrite something that it has not seen. */
  async function pageState() {
    // `saved` is what the page takes to be on disk. If `text` differs from it, something typed is
    // unsaved; if the disk differs from it, someone else has written.
    const { text, saved } = await editor();
    return { isDirty: text !== saved, isBehind: disk() !== saved };
  }

  async function pageSaves(): Promise<void> {
    // Has to be read before the save, which may change the disk and `saved`.
    const { isBehind } = await pageState();
    const outcome = await page.evaluate(() => kyrIpc.saveOpenDocument());
    expect(outcome?.status === "conflict").toBe(isBehind);
    // `splice(0)` empties `typed` and returns what was in it, so the lines move from one list to
    // the other.
    if (!isBehind) return void accepted.push(...typed.splice(0));
    seen.conflicts += 1;
    // The person takes the other version in, and types their own lines again.
    await open();
    // The lines stay in `typed`, because they are once more only in the page.
    for (const line of typed) await type(line);
  }

  async function agentEdits(line: string): Promise<void> {
    const { isDirty, isBehind } = await pageState();
    const edit = { path: "notes.md", oldText: "END", newText: `${line}\nEND` };
    const { ok, result } = await callTool(app, "edit", edit);
    // The edit is refused only when unsaved typing meets a foreign write, since neither text then
    // contains the other. Otherwise one text is the newest: the disk's if nothing is unsaved, the
    // page's if the disk is unchanged.
    expect(ok, result).toBe(!(isDirty && isBehind));
    // The edit is made on the page's text, so it takes the unsaved lines to the disk along with
    // its own.
    if (ok) accepted.push(line, ...typed.splice(0));
    seen[ok ? "agentEdits" : "agentRefusals"] += 1;
  }

  // Seven entries, one drawn per step. Typing, saving and the agent's edit stand here twice, so
  // each has two chances in seven and the other program one. `push` returns the new length, which
  // is never 0, so `type` runs after it.
  const steps: ((line: string) => unknown)[] = [
    (line) => typed.push(line) && type(line),
    (line) => typed.push(line) && type(line),
    pageSaves,
    pageSaves,
    agentEdits,
    agentEdits,
    (line) => {
      // With `--eval` there is no script path in `process.argv`, so the arguments follow directly
      // after the program. The doubled backslash leaves `\n` for the child to read as a line
      // break.
      const script = `const [, file, line] = process.argv, fs = require("node:fs");
        fs.writeFileSync(file, fs.readFileSync(file, "utf8").replace("END", line + "\\nEND"));`;
      // Waits for the child to end, so the line is on disk before it counts as accepted.
      execFileSync(process.execPath, ["--input-type=commonjs", "--eval", script, file, line]);
      accepted.push(line);
    },
  ];
  const disasters = [
    () => runTurn(app).then(() => killHarness(app)),
    async () => {
      // Nobody waits for this save: its page is gone before it ends.
      const reloaded = page.waitForNavigation();
      await page.evaluate(() => {
        void kyrIpc.saveOpenDocument();
        location.reload();
      });
      await reloaded;
      // Whether the save reached the disk is unknown, so these lines are neither expected there
      // nor typed again. `open` takes in whatever the disk holds.
      typed = [];
      await open();
    },
  ];
  await open();
  return { ...app, steps, disasters, accepted, seen, disk };
}

test("a page, an agent and another program write one document, and nothing is lost", async () => {
  const { steps, disasters, accepted, seen, disk, page } = await startWriters();
  // A fixed seed gives the same steps on each run. The first is 7 × 48,271 = 337,897, which leaves
  // 0 when divided by 7, so the run begins with typing. The products stay below 2^53 and are
  // therefore exact.
  let seed = 7;
  for (let step = 1; step <= 90; step++) {
    seed = (seed * 48_271) % 2_147_483_647;
    await steps[seed % steps.length]!(`line ${step}`);
    // Steps 15, 45 and 75 reload the page in the middle of a save; steps 30, 60 and 90 kill the
    // harness after a turn.
    if (step % 15 === 0) await disasters[(step / 15) % disasters.length]!();
    // Neither the order of the lines nor extra ones matter here. A line from a save cut off by a
    // reload may be on disk without being in `accepted`.
    expect(disk().split("\n"), `after step ${step}`).toEqual(expect.arrayContaining(accepted));
  }
  // Each of the three counters has to reach at least 2.
  expect(Math.min(...Object.values(seen)), JSON.stringify(seen)).toBeGreaterThan(1);
  expect(await page.evaluate(() => kyrIpc.getStartupNotices())).toMatchObject({
    liveHost: { running: true, failure: null },
  });
});

test("the agent learns what is on screen, and reads what is not saved yet", async () => {
  const app = await start({ "notes.md": "first" });
  await app.page.evaluate(async (id) => {
    await plain.open(id, "notes.md");
    plain.editor.text = "only on screen";
  }, app.agentId);
  // The disk now differs from what the page loaded and from what it shows. The read must still
  // return the text on screen.
  writeFileSync(join(app.folder, "notes.md"), "changed on disk");

  // The scripted model repeats the lines of its prompt that are no command.
  const parts = JSON.stringify(await runTurn(app, 'call read {"path":"notes.md"}'));
  expect(parts).toContain("The markdown editor is open with");
  expect(parts).toContain("Their cursor is on line 4, column 2.");
  expect(parts).toContain("only on screen");
  expect(await app.page.evaluate(() => plain.events)).toContainEqual(
    expect.objectContaining({ type: "document-conflict", docPath: "notes.md" }),
  );
});

/** Has the agent search for a word and cite what it found. Returns the cited block's id. */
async function citedBlock(app: Awaited<ReturnType<typeof start>>, word: string): Promise<string> {
  const parts = await runTurn(app, `call search_documents {"query":"${word}"}`, `cite ${word}`);
  const answer = JSON.stringify(parts.filter(({ kind }) => kind === "text"));
  // Takes the target of the first Markdown link in the answer. An answer without a link throws
  // here, and a link that names no block gives an empty string.
  return parseWorkspaceCitation(/\]\((\S+?)\)/.exec(answer)![1]!).block ?? "";
}

test("a citation into a PDF comes back with its place and its grade", async () => {
  const passage = "The kestrel hovers over the motorway for 20 minutes.";
  const app = await start({
    "birds.pdf": await samplePdf([paragraph(100, "Owls hunt by night."), paragraph(500, passage)]),
  });
  const blockId = await citedBlock(app, "kestrel");
  // The same block is asked about twice, once with its own words and once with 50 minutes for 20,
  // so the judge has to tell a true claim from a false one.
  const queries = [passage, passage.replace("20", "50")].map((claim) => ({ blockId, claim }));
  const resolutions = await app.page.evaluate(
    ([id, queries]) => kyrIpc.resolveCitationBlocks(id, "birds.pdf", queries),
    [app.agentId, queries] as const,
  );
  // Pages count from 0, so this is the second. A precision of -1 lets `top` be less than 5 away
  // from 492.
  expect(resolutions[0]).toMatchObject({
    pageIndex: 1,
    rects: [{ left: 72, top: expect.closeTo(492, -1) }],
    passage: { text: passage },
  });
  expect(resolutions.map(groundingStateOf)).toEqual(["supported", "unsupported"]);
});

test("the page learns which documents of a folder can be read", async () => {
  const page = await samplePdf([paragraph(100, "Owls hunt by night.")]);
  // A reading in which nothing fails is reported only if it takes a while.
  const app = await start({ "birds.pdf": page, "empty.pdf": "" });
  await runTurn(app, 'call search_documents {"query":"owls"}');
  await eventually(async () => {
    const events = await app.page.evaluate(() => plain.events);
    // Reports can come while the reading is still going on, so the last one counts.
    expect(events.findLast(({ type }) => type === "document-index")).toMatchObject({
      report: { ready: 1, failed: 1 },
    });
  });
});

const NOTICE = "Either party may end the lease with three months of notice.";

/** A job on a Word file, in which the agent has cited the clause on notice. */
async function startWithCitedLease() {
  const lease = docxOf([wordParagraph("Lease"), wordParagraph(NOTICE)]);
  const app = await start({ "lease.docx": lease });
  // Asks about one block with several claims. The tests change the file in between and go on using
  // the id from the first citation.
  const resolve = (blockId: string, ...claims: string[]) =>
    app.page.evaluate(([id, queries]) => kyrIpc.resolveCitationBlocks(id, "lease.docx", queries), [
      app.agentId,
      claims.map((claim) => ({ blockId, claim })),
    ] as const);
  const blockId = await citedBlock(app, "notice");
  return { app, blockId, resolve, file: join(app.folder, "lease.docx") };
}

test("a citation into a Word file keeps its place and its grade when the file changes", async () => {
  const { blockId, resolve, file } = await startWithCitedLease();
  // Elements count from 0, so the clause after "Lease" is number 1.
  expect(await resolve(blockId, NOTICE)).toMatchObject([
    { pointer: "/container/document/body/elements/1", blockText: NOTICE },
  ]);

  writeFileSync(
    file,
    docxOf(["Lease", "A new first clause.", NOTICE].map((text) => wordParagraph(text))),
  );
  const moved = await resolve(blockId, NOTICE, NOTICE.replace("three", "five"));
  expect(moved[0]).toMatchObject({ ok: true, pageIndex: 0, blockText: NOTICE });
  // The old pointer would now lead to "A new first clause.", so a result that still had it would
  // mark the wrong paragraph.
  expect(moved[0]).not.toHaveProperty("pointer");
  expect(moved.map(groundingStateOf)).toEqual(["supported", "unsupported"]);

  writeFileSync(file, docxOf(wordParagraph("Lease")));
  // With the clause gone, the answer is a miss and not some other paragraph.
  expect(await resolve(blockId, NOTICE)).toEqual([{ ok: false, miss: "stale" }]);
});

test("the agent's edit of a cited paragraph tracks only the changed words, and can be cited", async () => {
  const { app, blockId: id, resolve, file } = await startWithCitedLease();
  const text = NOTICE.replace("three", "six");
  // The paragraph is sent whole, with one word changed. Finding out which words differ is left to
  // the tool.
  const { result } = await callTool(app, "edit-block", { path: "lease.docx", id, text });
  expect(await changesOf(await open(readFileSync(file)))).toEqual([
    "deletion AI - Document Assistant: three",
    "insertion AI - Document Assistant: six",
  ]);
  // The block id comes from the edit's own result, not from the earlier citation. The block's text
  // shows both sides of the tracked change, the deleted word before the inserted one.
  expect(await resolve(/block=(\w+)/.exec(result)![1]!, text)).toMatchObject([
    { blockText: NOTICE.replace("three", "{--three--}{++six++}") },
  ]);
});

function launchHeadless(env: Record<string, string>) {
  const app = launchApp(temporaryFolder(), { KYR_HEADLESS_HOST: "1", ...env });
  onTestFinished(() => void app.kill());
  let output = "";
  for (const stream of [app.stdout, app.stderr]) stream?.on("data", (text) => (output += text));
  // A function, because the text grows after this return and a plain string would stay as it was
  // here.
  return { app, output: () => output };
}

test("a headless host serves its caller from the moment it says so, until it quits", async () => {
  const workspace = temporaryFolder();
  writeFileSync(join(workspace, "a.pdf"), "%PDF-");
  const socket = join(temporaryFolder(), "host.sock");
  const { app, output } = launchHeadless({
    KYR_HEADLESS_SOCKET: socket,
    KYR_HEADLESS_CALLER_TOKEN: "token",
    KYR_HEADLESS_WORKSPACE: workspace,
  });
  await eventually(() => expect(output()).toContain(`host ready — socket ${socket}`));
  // Connects at once and without a second try, so the ready line must not come before the host can
  // answer.
  const client = new LiveHost(socket, "token");
  expect(await client.callAsJob("pdfSnapshot", { path: "a.pdf" })).toHaveProperty("snapshot");
  await expect(
    client.callAsJob("creditRefusalReport", { refusal: { product: "cheese" } }),
  ).rejects.toThrow("product");
  // Goes over the same client after a rejected call, which shows that the host is still serving.
  await client.callAsJob("creditRefusalReport", { refusal: { product: "viewer" } });
  app.kill();
  await once(app, "exit");
  // The socket's file must be gone once the process has ended.
  expect(existsSync(socket)).toBe(false);
});

test.for([
  [{ KYR_HEADLESS_SOCKET: "/no/such/folder/host.sock" }, "live-document host failed to start"],
  [{ KYR_HEADLESS_CALLER_TOKEN: "" }, "must be set together"],
] as const)("a headless host with %j is not ready", async ([env, message]) => {
  const { output } = launchHeadless(env);
  await eventually(() => expect(output()).toContain(message));
  // Checked after the failure has been printed, since an output that is still empty would pass as
  // well.
  expect(output()).not.toContain("host ready");
});
