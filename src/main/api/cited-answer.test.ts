/*
 * Runs a real harness process through the agent manager against a generated 150-page PDF, and
 * checks that the link in an answer leads back to the right text. For each question, the link is
 * parsed, its document bundle is found on disk, and the cited block is looked up there. Between
 * the two questions the process is killed, so the second answer has to come from a job that was
 * picked up again.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { parseWorkspaceCitation } from "@kyr/agent-protocol/citation-link.ts";
import { textOfChatMessage } from "@kyr/agent-protocol/projection.ts";
import { lookupBlocks, resolveBundlePath } from "@kyr/agent-runtime/citations/block-lookup.ts";
import { AgentManager } from "@kyr/agent-runtime/tasks/agent-manager.ts";
import { JobWorker } from "@kyr/agent-runtime/worker/job-worker.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { SessionsRunner } from "../agents/sessions-runner.ts";

const PROGRAM = import.meta.resolve("@kyr/harness-program/testing/scripted-program.ts");

/** The harness, wrapped so that it writes its process id to a file. */
function harnessWritingPid(pidFile: string): string {
  const bin = join(temporaryFolder(), "program.mjs");
  // Only a "run" call records its id, because the sessions runner is given this same program and
  // must not overwrite the file. The dynamic import comes after the write, so the id is on disk
  // before the harness starts.
  const writePid = `import { writeFileSync } from "node:fs";
    if (process.argv[2] === "run") writeFileSync(${JSON.stringify(pidFile)}, String(process.pid));`;
  writeFileSync(bin, `${writePid}\nawait import(${JSON.stringify(PROGRAM)});`);
  return bin;
}

/** What a citation leads to: its page, and the line of text that stands there on about this baseline. */
function blockAt(pageIndex: number, baseline: number, text: string) {
  // A precision of -1 lets y differ by less than 5: for baseline 500 it must lie between 487 and
  // 497.
  const bounds = expect.objectContaining({ x: 72, y: expect.closeTo(baseline - 8, -1) });
  const value = expect.objectContaining({ pageIndex, text, bounds });
  return { citedPage: pageIndex, found: { ok: true, value } };
}

test("an answer cites the right place of a long document, also after the process was killed", async () => {
  const home = temporaryFolder();
  vi.stubEnv("VELTRANE_HARNESS_HOME", home);
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
  const workspaceRoot = temporaryFolder();
  const pages = Array.from({ length: 150 }, (_, page) =>
    paragraph(300, `This is page ${page + 1} of the report on birds.`, "It has two lines."),
  );
  // Indexes count from 0, so this is the page whose own text says 100, and the citation must carry
  // 99.
  pages[99]!.push(...paragraph(500, "The kestrel hovers over the motorway."));
  pages[119]!.push(...paragraph(400, "The osprey dives for trout."));
  writeFileSync(join(workspaceRoot, "birds.pdf"), await samplePdf(pages));

  const pidFile = join(home, "pid");
  const bin = harnessWritingPid(pidFile);
  const manager = new AgentManager({
    sessionStore: new SessionsRunner(() => bin),
    workerFactory: async (jobId, { title, resume }) =>
      new JobWorker({ jobId, workspaceRoot, bin, ...(!resume && { create: { title } }) }),
  });

  /** Asks for a word and gives the block that the answer cites. */
  async function citedBlock(id: string, word: string) {
    await manager.sendPrompt(id, `call search_documents {"query":"${word}"}\ncite ${word}`);
    const href = await eventually(async () => {
      const answer = textOfChatMessage((await manager.getChat(id)).at(-1)!);
      // Until the last message holds a link, exec gives null and the index throws, which makes
      // eventually try again.
      return /\]\((\S+)\)/.exec(answer)![1]!;
    });
    const { document, block = "", pageIndex } = parseWorkspaceCitation(href);
    const { docbundlesDir } = resolveHarnessPaths(process.env).state;
    const bundle = resolveBundlePath(docbundlesDir, workspaceRoot, document.documentId);
    if (!bundle.ok) throw new Error(bundle.refusal);
    const [found] = await lookupBlocks({ ...bundle.value, blocks: [{ blockId: block }] });
    return { citedPage: pageIndex, found };
  }

  const { id } = await manager.createAgent({ title: "Birds", workspaceRoot });
  expect(await citedBlock(id, "kestrel")).toEqual(
    blockAt(99, 500, "The kestrel hovers over the motorway."),
  );
  // SIGKILL can't be caught, so the process gets no chance to save or tidy up.
  process.kill(Number(readFileSync(pidFile, "utf8")), "SIGKILL");
  // The manager must have noticed the death before the next prompt is sent.
  await eventually(async () => expect((await manager.listAgents())[0]?.state).toBe("error"));
  expect(await citedBlock(id, "osprey")).toEqual(blockAt(119, 400, "The osprey dives for trout."));
  // Counts both exchanges: losing or repeating the first one would change the number.
  expect(await manager.getChat(id)).toHaveLength(6);
  await manager.disposeAll();
});
