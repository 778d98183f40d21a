/*
 * Builds two tables of socket methods: one works on the canvas of the caller's job, the other
 * hands a harness's reports to callbacks. The handlers identify the caller from the request's
 * token before they read other parameters, so the job comes from the token and not from a
 * parameter. Canvas methods then check their input, register a page or resolve a path through the
 * canvas capability, and send the main window's page an operation whose answer goes into the
 * result. Report methods check one field against a schema, pass the parsed value on and answer
 * null.
 */
import { isAbsolute } from "node:path";
import { hasViewer } from "@kyr/agent-protocol/documents.ts";
import {
  type CreditRefusalReport,
  CreditRefusalReportSchema,
  type DocumentIndexReport,
  DocumentIndexReportSchema,
} from "@kyr/agent-protocol/live-document.ts";
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import { CANVAS_TITLE_MAX_LENGTH } from "@kyr/desktop-protocol/canvas-messages.ts";
import type { RegisteredCanvasPage } from "@kyr/desktop-protocol/results.ts";
import type { z } from "zod";
import type { CanvasOperation } from "../canvas/canvas-requests.ts";
import type { EmbeddedDocuments } from "../canvas/embedded-documents.ts";
import { type CallerLookup, requireCaller } from "./live-callers.ts";
import {
  optionalString,
  optionalStrings,
  type RpcHandler,
  type RpcParams,
  requireString,
} from "./rpc-params.ts";

/** How the host reaches the canvases of jobs. */
export interface CanvasCapability {
  registerCanvasPage(
    html: string,
    title: string,
    embedded: EmbeddedDocuments,
  ): RegisteredCanvasPage;
  /** Asks the main window's page, and resolves with its answer. */
  requestCanvas(agentId: string, op: CanvasOperation): Promise<unknown>;
  resolveDocumentOpen(root: string, path: string): Promise<{ docPath: string; readOnly: boolean }>;
}

/** Where canvas calls and reports go. A method whose target is missing is refused. */
export interface CanvasServices {
  resolveCaller: CallerLookup;
  canvas?: CanvasCapability;
  onDocumentIndexReport?(agentId: string, report: DocumentIndexReport): void;
  /** May throw to refuse the report. */
  onCreditRefusal?(agentId: string, refusal: CreditRefusalReport): void;
}

/**
 * The page's answer arrives as unknown and is only cast to this shape, so nothing checks it at run
 * time.
 */
interface Shown {
  visible: boolean;
  unmountedDocument?: string;
}

/** The socket methods that work on the canvas of the caller's job. */
export function createCanvasHandlers(host: CanvasServices): Record<string, RpcHandler> {
  // The capability is checked before the token, so an app without a canvas gives that error even
  // to a stale token.
  function begin(params: RpcParams) {
    const { canvas } = host;
    if (!canvas) {
      throw new Error("this app cannot serve a canvas call — no canvas capability was configured");
    }
    return { canvas, ...requireCaller(host.resolveCaller, params.token) };
  }

  return {
    async canvasRender(params) {
      const { canvas, agentId, workspaceRoot } = begin(params);
      const sourceFile = requireString(params, "canvasRender", "file");
      const html = requireString(params, "canvasRender", "html");
      // The file name stands in for a missing title, so it falls under the length limit too.
      const title = optionalString(params, "canvasRender", "title") ?? sourceFile;
      if (title.length > CANVAS_TITLE_MAX_LENGTH) {
        throw new Error(
          `canvasRender's "title" is ${title.length} characters, over the ${CANVAS_TITLE_MAX_LENGTH}-character limit`,
        );
      }
      const names = optionalStrings(params, "canvasRender", "embedded");
      const embedded = { agentId, root: workspaceRoot, names };
      // Registration has to come first, because the operation carries the page id and URL that it
      // returns. The checks above run before it, so a call they refuse leaves no page behind.
      const { pageId, url } = canvas.registerCanvasPage(html, title, embedded);
      const contentHash = revisionOf(Buffer.from(html));
      const op = { op: "render", pageId, title, url, sourceFile, contentHash } as const;
      const { visible, unmountedDocument } = (await canvas.requestCanvas(agentId, op)) as Shown;
      // Spreading false adds nothing, so the key is absent when the page named no unmounted
      // document.
      return { pageId, visible, ...(unmountedDocument !== undefined && { unmountedDocument }) };
    },

    async canvasCloseTab(params) {
      const { canvas, agentId } = begin(params);
      const tabId = optionalString(params, "canvasCloseTab", "tabId");
      return canvas.requestCanvas(agentId, {
        op: "closeTab",
        ...(tabId !== undefined && { tabId }),
      });
    },

    async canvasOpenDocument(params) {
      const { canvas, agentId, workspaceRoot } = begin(params);
      const path = requireString(params, "canvasOpenDocument", "path");
      // "a.pdf" is refused here and "/a.xlsx" by the next check, both before any path is resolved.
      if (!isAbsolute(path)) {
        throw new Error(`canvasOpenDocument needs an absolute path, not ${path}`);
      }
      if (!hasViewer(path)) throw new Error(`Tessary has no viewer for ${path}.`);
      const document = await canvas.resolveDocumentOpen(workspaceRoot, path);
      const shown = await canvas.requestCanvas(agentId, { op: "openDocument", ...document });
      // The page's fields are spread last and unfiltered, whereas canvasRender picks out two.
      return { ...document, ...(shown as Shown) };
    },
  };
}

/** The socket methods by which a harness reports its indexing and its credit refusals. */
export function createReportHandlers(host: CanvasServices): Record<string, RpcHandler> {
  // Makes one report handler. The sink is read from the host when the table is built, so a
  // callback set later goes unnoticed, and it is called without the host as its "this".
  function receive<Report>(
    { method, field, subject }: { method: string; field: string; subject: string },
    schema: z.ZodType<Report>,
    sink: ((agentId: string, report: Report) => void) | undefined,
  ): RpcHandler {
    return (params) => {
      const { agentId } = requireCaller(host.resolveCaller, params.token);
      if (!sink) {
        throw new Error(`this app cannot receive ${subject} reports — no handler was configured`);
      }
      const parsed = schema.safeParse(params[field]);
      if (!parsed.success) {
        const [issue] = parsed.error.issues;
        // Only the first issue is told. Its path ["entries", 0, "path"] becomes "entries.0.path".
        const place = issue?.path.join(".") ?? field;
        throw new Error(`${method}: ${issue?.message ?? `malformed ${field}`} at ${place}`);
      }
      // A synchronous throw from the sink reaches the caller as a refusal. A returned promise is
      // not awaited.
      sink(agentId, parsed.data);
      return null;
    };
  }

  return {
    documentIndexReport: receive(
      { method: "documentIndexReport", field: "report", subject: "document-index" },
      DocumentIndexReportSchema,
      host.onDocumentIndexReport,
    ),
    creditRefusalReport: receive(
      { method: "creditRefusalReport", field: "refusal", subject: "credit-refusal" },
      CreditRefusalReportSchema,
      host.onCreditRefusal,
    ),
  };
}
