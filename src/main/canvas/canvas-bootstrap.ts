import {
  CANVAS_DOC_PATH_PATTERN,
  CANVAS_ERROR_MESSAGE_MAX_LENGTH,
  CANVAS_SUBMIT_MAX_BYTES,
  CANVAS_SUBMIT_MAX_TRIGGER_LENGTH,
  CANVAS_SUBMIT_MODES,
  CANVAS_VIEWER_KINDS,
} from "@kyr/desktop-protocol/canvas-messages.ts";
import { keepPlaceAcrossSidebar } from "@kyr/desktop-protocol/sidebar-place.ts";
import {
  type BootstrapContext,
  type BootstrapSettings,
  createContext,
} from "./bootstrap/context.ts";
import { createControls } from "./bootstrap/controls.ts";
import { createLiveOperations } from "./bootstrap/live-operations.ts";
import { createPageViewers } from "./bootstrap/page-viewers.ts";
import { createSubmissions } from "./bootstrap/submissions.ts";
import { createTypedFields } from "./bootstrap/typed-fields.ts";
import { createViewerEngines } from "./bootstrap/viewer-engines.ts";

/*
 * The script that connects an agent's page to the app. It is a convenience and no security boundary:
 * the main page checks every message again.
 *
 * `start` and the functions of PARTS travel as source text, so they may use only their arguments and
 * what every page has. Each takes the built-ins that it needs from `globalThis` before the page's own
 * scripts run, so that a page which declares its own `parent` or `Map` breaks nothing.
 */

const PARTS = {
  createContext,
  createSubmissions,
  createControls,
  createTypedFields,
  createPageViewers,
  createViewerEngines,
  createLiveOperations,
  keepPlaceAcrossSidebar,
  installCitations,
};

const PARTS_SOURCE = Object.entries(PARTS)
  .map(([name, part]) => `${name}: ${part}`)
  .join(",\n");

/** The text of the bootstrap script for one page. */
export function canvasBootstrapSource(pageId: string): string {
  const settings: BootstrapSettings = {
    pageId,
    schemePattern: "^[A-Za-z][A-Za-z0-9+.-]*:",
    docPathPattern: CANVAS_DOC_PATH_PATTERN.source,
    maxErrorLength: CANVAS_ERROR_MESSAGE_MAX_LENGTH,
    maxPayloadBytes: CANVAS_SUBMIT_MAX_BYTES,
    maxTriggerLength: CANVAS_SUBMIT_MAX_TRIGGER_LENGTH,
    modes: CANVAS_SUBMIT_MODES,
    viewerKinds: CANVAS_VIEWER_KINDS,
  };
  return `(${start})(${JSON.stringify(settings)}, {${PARTS_SOURCE}});`;
}

function start(settings: BootstrapSettings, parts: typeof PARTS): void {
  const { Element, MutationObserver, ResizeObserver, setTimeout } = globalThis;
  const context = parts.createContext(settings);
  const submissions = parts.createSubmissions(context);
  const citations = parts.installCitations(context);
  const fields = parts.createTypedFields(context, parts.createControls(context), submissions);
  const { registerViewer, withdrawViewer, select, handleDocumentRequest } = parts.createPageViewers(
    context,
    parts.createViewerEngines(context, parts.keepPlaceAcrossSidebar),
    parts.createLiveOperations(context),
  );
  Object.assign(globalThis, {
    kyrCanvas: Object.freeze({ send: submissions.send, registerViewer, withdrawViewer }),
    __kyrCanvasDocument: Object.freeze({ select, handleDocumentRequest }),
  });

  // In the capture phase, where no listener of the page can keep it from running.
  for (const type of ["pointerdown", "keydown", "click"] as const) {
    addEventListener(type, submissions.noticePress, true);
  }
  addEventListener("submit", submissions.beginSubmit, true);
  addEventListener("message", fields.receive, true);
  for (const type of ["input", "change"]) {
    addEventListener(type, (event) => event.isTrusted && fields.report(event.target), true);
  }
  addEventListener(
    "click",
    ({ isTrusted, target }) => {
      const isBox = target instanceof Element && target.matches("[type=checkbox], [type=radio]");
      if (!isTrusted || !isBox) return;
      // The page may replace the box at its click, and then no other event comes. It may also refuse the click.
      fields.report(target);
      setTimeout(fields.report);
    },
    true,
  );
  // Comes after the page's own listeners, which may keep the form as it is.
  addEventListener("reset", ({ defaultPrevented, target }) => {
    // What is being sent is kept until the agent has it.
    if (!defaultPrevented && !submissions.isBeingSent(target!)) fields.forget(target);
  });
  addEventListener("submit", submissions.handleSubmit);
  document.addEventListener("click", (event) => {
    if (!(event.target instanceof Element)) return;
    if (!submissions.handleClick(event, event.target)) citations.handleClick(event, event.target);
  });
  addEventListener("error", (event) => context.reportError(event.message));
  addEventListener("load", () => {
    const root = document.documentElement;
    citations.startMarking();
    new MutationObserver(fields.restore).observe(document, { childList: true, subtree: true });
    context.post({ type: "canvas:ready" });
    const reportHeight = () => context.post({ type: "canvas:resize", height: root.scrollHeight });
    new ResizeObserver(reportHeight).observe(root);
  });
}

function installCitations({ settings, post }: BootstrapContext) {
  const { MutationObserver } = globalThis;
  const scheme = new RegExp(settings.schemePattern);

  /** The link's target as it is written, if it cites a document. */
  function citationOf(link: Element | null): string | undefined {
    const href = link?.getAttribute("href");
    if (!href) return undefined;
    const isRelative = !scheme.test(href) && !href.startsWith("#") && !href.startsWith("/");
    return isRelative || href.startsWith("document://") ? href : undefined;
  }

  function mark(): void {
    for (const link of document.querySelectorAll<HTMLAnchorElement>("a[href]")) {
      const isCitation = citationOf(link) !== undefined;
      link.toggleAttribute("data-kyr-citation", isCitation);
      // No page can lead out of the app, so the link at least says where it would.
      if (!isCitation && link.origin !== origin) link.title ||= link.href;
    }
  }

  return {
    startMarking(): void {
      mark();
      new MutationObserver(mark).observe(document, { childList: true, subtree: true });
    },
    handleClick(event: Event, target: Element): void {
      const link = target.closest<HTMLAnchorElement>("a[href]");
      const href = citationOf(link);
      if (href !== undefined) post({ type: "canvas:open-document", href });
      // There is nothing at other addresses of the page's origin: an error would take its place.
      const leadsNowhere = link?.origin === origin && !link.getAttribute("href")?.startsWith("#");
      if (href !== undefined || leadsNowhere) event.preventDefault();
    },
  };
}
