/*
 * Lets the model show pages and documents on the canvas, close tabs, run scripts in open documents
 * and save them. Paths are first resolved through `files`, for reading or for editing, and the
 * request then goes to the app through `host`. Scripts and saving address an open document by its
 * session id, which comes from `openDocuments`. Both call `beginChange` only after that lookup, so
 * a call that fails there has not begun a change.
 */
import { readFile, stat } from "node:fs/promises";
import type { LiveDocumentRecord } from "@kyr/agent-protocol/live-document.ts";
import {
  DEFAULT_EVALUATE_TIMEOUT_MS,
  MAX_EVALUATE_TIMEOUT_MS,
} from "@kyr/agent-protocol/live-document.ts";
import type { JsonValue } from "@kyr/agent-protocol/wire.ts";
import type { LiveHost } from "../app/live-host.ts";
import type { OpenDocuments } from "../app/open-documents.ts";
import type { JobFiles } from "../documents/job-files.ts";
import { embeddedDocuments } from "./embedded-documents.ts";
import { int, obj, opt, str, unknown } from "./parameters.ts";
import { defineTool, type Tool } from "./tool.ts";

/** The largest page. The app keeps every page in memory. */
const MAX_PAGE_BYTES = 10_000_000;

/**
 * The tools that need the app's window: the canvas beside the chat, and the documents open in it.
 */
export function canvasTools(
  files: JobFiles,
  host: LiveHost,
  openDocuments: OpenDocuments,
  author: string | undefined,
): Tool[] {
  // Finds the live session that a script needs. The search uses the resolved path, not the one the
  // model gave, and the error names the tool that helps, so that the model can recover by itself.
  async function openDocument(path: string): Promise<LiveDocumentRecord> {
    const file = await files.toEdit(path);
    const open = await openDocuments.find(file.path);
    if (!open)
      throw new Error(`${file.name} is not in view. Bring it there with open_document first.`);
    return open;
  }

  const showPage = defineTool({
    name: "show_page",
    description:
      "Shows an HTML file of the task as a page on the canvas, beside the chat. Write the file first; it must hold all its styles and scripts, since pages load nothing from elsewhere but the viewers of documents. Call it again after a change.",
    changes: true,
    parameters: obj({ file: str({ minLength: 1 }), title: opt(str({ maxLength: 200 })) }),
    async run({ file, title }) {
      const { path, name } = await files.toRead(file);
      // The size is checked before the file is read, so a huge file is never loaded. A file of
      // exactly 10,000,000 bytes still passes.
      if ((await stat(path)).size > MAX_PAGE_BYTES) {
        throw new Error(`${name} is too large to be a page: over ${MAX_PAGE_BYTES / 1e6} MB.`);
      }
      const html = await readFile(path, "utf8");
      const embedded = await embeddedDocuments(html, files);
      // An empty title counts as none and is left out of the request.
      const page = { file: name, html, embedded, ...(title && { title }) };
      return shown(name, await host.callAsJob("canvasRender", page));
    },
  });

  const openOnCanvas = defineTool({
    name: "open_document",
    description:
      "Opens a document on the canvas, for the person to see. Other tools read and change it whether it is open or not; only run_in_document needs it open.",
    changes: true,
    parameters: obj({ path: str({ minLength: 1 }) }),
    async run({ path }) {
      // Resolved for reading only, since showing a document doesn't change it. Whether it can be
      // edited on the canvas is known from the app's answer.
      const file = await files.toRead(path);
      const opened = await host.callAsJob("canvasOpenDocument", { path: file.path });
      return shown(file.name, opened) + (opened.readOnly ? " It can't be changed there." : "");
    },
  });

  const closeTab = defineTool({
    name: "close_tab",
    description: "Closes a tab of the canvas: the one with this id, or the active one.",
    changes: true,
    parameters: obj({ tabId: opt(str()) }),
    async run({ tabId }) {
      // An empty object names no tab, which means the active one. A tab that stays open is
      // reported as a plain result, since the person decided so and trying again would not help.
      const { closed } = await host.callAsJob("canvasCloseTab", tabId ? { tabId } : {});
      return closed ? "The tab is closed." : "The person kept the tab, because of unsaved edits.";
    },
  });

  const runInDocument = defineTool({
    name: "run_in_document",
    description:
      "Runs a script against a PDF or Word document that is open on the canvas, for what no other tool can do. The script is a JavaScript function (context, arg), which may be asynchronous and gives plain data. For a PDF the context is {instance, VeltraneViewer}, for a Word document {editor, document}. Edits show at once; save them with save_document.",
    changes: true,
    parameters: obj({
      path: str({ minLength: 1 }),
      script: str({ minLength: 1 }),
      arg: opt(unknown()),
      timeoutMs: opt(
        int({
          minimum: 1,
          maximum: MAX_EVALUATE_TIMEOUT_MS,
          description: `${DEFAULT_EVALUATE_TIMEOUT_MS} when left out.`,
        }),
      ),
    }),
    async run({ path, script, arg, timeoutMs }, { beginChange }) {
      const { sessionId } = await openDocument(path);
      beginChange();
      // `arg` is compared with undefined, so that null, 0, false and "" still reach the script.
      // For `timeoutMs` a truth test is enough, since the schema allows nothing below 1.
      const value = await host.call("evaluate", {
        sessionId,
        source: script,
        agentSince: host.agentSince,
        ...(arg !== undefined && { arg: arg as JsonValue }),
        ...(timeoutMs && { timeoutMs }),
        ...(author && { author }),
      });
      // JSON.stringify gives no string for undefined, so a script without a result needs words of
      // its own. A result of null is printed as "null".
      return value === undefined ? "The script has run." : JSON.stringify(value, null, 2);
    },
  });

  const saveDocument = defineTool({
    name: "save_document",
    description: "Saves a document that is open on the canvas, with all edits made there.",
    changes: true,
    parameters: obj({ path: str({ minLength: 1 }) }),
    async run({ path }, { beginChange }) {
      const file = await files.toEdit(path);
      const open = await openDocuments.ask(file.path);
      // What leaves the view is saved, also when its tab stays.
      if (!open) return `${file.name} is not in view, so it has no unsaved edits.`;
      beginChange();
      // When `markSavedError` is set, the save itself has still gone through. It is therefore
      // added to the success message; thrown as an error, it would tell the model that nothing was
      // saved.
      const { version, markSavedError } = await host.call("save", { sessionId: open.sessionId });
      const saved = version
        ? `The document is saved as version ${version}.`
        : "The document is saved.";
      return markSavedError
        ? `${saved} The viewer still shows it as changed: ${markSavedError}`
        : saved;
    },
  });

  return [showPage, openOnCanvas, closeTab, runInDocument, saveDocument];
}

/**
 * Words the result for both tools that show something. With `visible` false and
 * `unmountedDocument` "letter.docx", the name "report.html" gives "report.html is on the canvas;
 * the person is looking at another task. It covers letter.docx."
 */
function shown(name: string, result: { visible: boolean; unmountedDocument?: string }): string {
  const place = result.visible
    ? `${name} is on the canvas.`
    : `${name} is on the canvas; the person is looking at another task.`;
  return result.unmountedDocument ? `${place} It covers ${result.unmountedDocument}.` : place;
}
