/*
 * Runs three benchmarks in a row, at module level, against one started app and one temporary
 * folder. Each passes compare a subject, a baseline and the most the first may cost relative to
 * the second. The socket client plays the harness's side and page.evaluate plays the window's
 * side, so a document edited in the page can be saved through the socket. The setup between the
 * benchmarks matters: a document has to be open before its session can be looked up.
 */
import { writeFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { LiveHost } from "@kyr/harness-program/app/live-host.ts";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { callTool } from "../testing/agent-turns.ts";
import { type PlainPage, startPlainApp } from "../testing/plain-page.ts";

/** The built app, from a harness's socket to a page and to the disk. */

declare const kyrIpc: DesktopClient;
declare const plain: PlainPage;

const SIZE = 50 * 1024 * 1024;

const folder = temporaryFolder();
const content = Buffer.alloc(SIZE, "a");
writeFileSync(join(folder, "large.txt"), content);
writeFileSync(join(folder, "a.pdf"), "%PDF-");
const app = await startPlainApp(folder);
const { page, agentId } = app;
const client = new LiveHost(app.socketPath, "");
/**
 * The assertion holds only for documents that are open, so callers open or announce the document
 * first and then read sessionId from the result.
 */
const find = async (name: string) =>
  (await client.call("liveDocument", { path: join(folder, name) }))!;

const VIEWER_PAGE = `<script type="text/plain" data-kyr-document="a.pdf"></script><script>
  const instance = { exportPDF() {}, addEventListener() {} };
  kyrCanvas.registerViewer({ docPath: "a.pdf", kind: "pdf", instance });
</script>`;
writeFileSync(join(folder, "page.html"), VIEWER_PAGE);
await callTool(app, "show_page", { file: "page.html" });
// The lookup that follows asserts a result, so it has to wait for the message that announces the
// viewer.
await page.waitForFunction(() => plain.canvasMessages.some(({ type }) => /announced/.test(type)));
const viewer = await find("a.pdf");
await compare({
  name: "an evaluate from the socket to a page and back, against asking that page whether it is dirty",
  limit: 3,
  rounds: 200,
  subject: () => client.call("evaluate", { sessionId: viewer.sessionId, source: "() => 1" }),
  baseline: () => find("a.pdf"),
});

await page.evaluate((id) => plain.open(id, "large.txt"), agentId);
const { sessionId } = await find("large.txt");
/**
 * Shared by the last two benchmarks, so no two edits write the same mark.
 */
let edits = 0;
await compare({
  name: "saving 50 MB, against fetching them from a page, hashing and writing them",
  limit: 3,
  async subject() {
    await page.evaluate((mark) => {
      // Adds a digit or more to about 50 MB of text, so there is something new to save in each
      // round.
      plain.editor.text += mark;
    }, ++edits);
    await client.call("save", { sessionId });
  },
  async baseline() {
    // The same bytes take the same way in the other direction.
    await page.evaluate(async (id) => {
      // The result is dropped, since only the time of the encoding counts.
      new TextEncoder().encode(plain.editor.text);
      await kyrIpc.readFileBytes(id, "large.txt");
    }, agentId);
    revisionOf(content);
    await writeFile(join(temporaryFolder(), "copy"), content);
  },
});

/** Opens a small document of a job, changes it and saves it. */
async function saveSmall(job: string): Promise<void> {
  await page.evaluate(
    async ([id, mark]) => {
      await plain.open(id, "small.txt");
      plain.editor.text = mark;
    },
    [job, `Draft ${++edits}`] as const,
  );
  await client.call("save", { sessionId: (await find("small.txt")).sessionId });
}

writeFileSync(join(folder, "small.txt"), "");
/**
 * The agent is created and closed at once, in the same folder, so both sides save the same
 * small.txt.
 */
const ended = await page.evaluate(async (workspaceRoot) => {
  const { id } = await kyrIpc.createAgent({ title: "Ended", workspaceRoot });
  await kyrIpc.closeAgent(id);
  return id;
}, folder);
await compare({
  name: "saving a document of a job whose process has ended, against one whose process runs",
  limit: 1.5,
  rounds: 30,
  subject: () => saveSmall(ended),
  baseline: () => saveSmall(agentId),
});

client.close();
await app.close();
