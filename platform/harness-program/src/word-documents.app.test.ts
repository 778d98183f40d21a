import { mkdirSync, readFileSync, rmdirSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import type { LiveDocumentCalls } from "@kyr/agent-protocol/live-document.ts";
import { openInEditor, sdkHome } from "@kyr/authoring/testing/engines.ts";
import { changesOf, open } from "@kyr/inkwright-engine/testing/documents.ts";
import {
  comment,
  commented,
  docxOf,
  inserted,
  paragraph,
} from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { buildHarnessProgram } from "../build.mjs";
import { serveLiveHost } from "./testing/live-host-server.ts";
import { startJobProcess } from "./testing/program-process.ts";

const LEASE = docxOf(
  [
    paragraph(commented("Rent is due.", 7)),
    paragraph(inserted("No pets.", { id: 1, author: "Ann" })),
  ],
  { comments: comment("When?", { id: 7, author: "Ann" }) },
);

/** The scripted program, bundled and minified as the real one is. */
async function bundledProgram(): Promise<string> {
  const main = join(import.meta.dirname, "testing/scripted-program.ts");
  const { program } = await buildHarnessProgram(temporaryFolder(), main);
  return relative(import.meta.dirname, program);
}

test("the bundled program's scripts edit an open document, on top of the person's typing", async () => {
  const folder = temporaryFolder();
  const file = join(folder, "lease.docx");
  writeFileSync(file, LEASE);
  const editor = await openInEditor(LEASE);
  await editor.document.transaction(({ draft }) => ({
    commit: true,
    result: draft.replaceText("due", "owed"),
  }));
  let canSave = true;
  let crashes = false;
  let sessionId = "s";
  const host = await serveLiveHost(async (method, params) => {
    const capabilities = ["current-bytes", "operate-in-place"];
    if (method === "liveDocument")
      return { sessionId, kind: "inkwright", dirty: true, capabilities };
    if (method === "save") {
      if (crashes) sessionId = "next";
      if (!canSave) throw new Error("the file changed on disk");
      writeFileSync(file, await editor.document.export({ format: "docx" }));
    }
    if (method !== "evaluate") return null;
    const { source, arg, author } = params as LiveDocumentCalls["evaluate"]["params"];
    return editor.evaluate(source, arg, author);
  });
  const { app } = await startJobProcess(temporaryFolder(), folder, {
    entry: await bundledProgram(),
    environment: {
      VELTRANE_INKWRIGHT_HOME: sdkHome(),
      VELTRANE_LIVE_HOST: host.path,
      VELTRANE_DOC_AUTHOR: "AI - me@example.com",
    },
  });
  const call = async (tool: string, args: object = {}) => {
    const said = await app.ask(`call ${tool} ${JSON.stringify({ path: "lease.docx", ...args })}`);
    return said.findLast((line) => line.startsWith(`${tool}:`));
  };

  const [, id] = /block=(\w+)\tRent is owed\./.exec((await call("read"))!)!;
  await call("edit-block", { id, text: "Rent is owed monthly." });
  await call("accept-revisions", { author: "AI - me@example.com" });
  await call("replace-text", { find: "Rent", replacement: "Tax" });
  expect(await call("reply-comment", { thread: 1, text: "Monthly." })).toContain(
    "Replied as AI - me@example.com",
  );
  expect(await call("replace-text", { find: "pets", replacement: "cats" })).toContain(
    "this edit changes text inside Ann's 1",
  );
  expect(await changesOf(await open(readFileSync(file)))).toEqual([
    "deletion AI - me@example.com: Rent",
    "insertion AI - me@example.com: Tax",
    "insertion Ann: No pets.",
  ]);

  canSave = false;
  expect(await call("insert-block", { at: "end", text: "Signed." })).toMatch(
    /^insert-block: ok .*The change shows in the editor, so do not repeat it, but it is not saved/s,
  );
  expect(await call("read")).toContain(
    "edits on screen that could not be saved. the file changed on disk",
  );

  // The editor crashes when it is about to save, and the next one shows the file.
  crashes = true;
  expect(await call("insert-block", { at: "end", text: "Dated." })).toMatch(
    /^insert-block: ok .*Perhaps the change is not saved/s,
  );
});

test("Word documents are written again once the task's folder has been gone and is back", async () => {
  const folder = join(temporaryFolder(), "stick");
  mkdirSync(folder);
  const { app } = await startJobProcess(temporaryFolder(), folder, {
    environment: { VELTRANE_INKWRIGHT_HOME: sdkHome() },
  });
  rmdirSync(folder);
  mkdirSync(folder);
  const said = await app.ask('call create-document {"path":"letter.docx","text":"Dear Ann"}');
  expect(said.at(-1)).toMatch(/^create-document: ok/);
});
