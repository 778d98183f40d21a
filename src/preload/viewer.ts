import type { ViewerPageReport } from "@kyr/desktop-protocol/viewer-attention.ts";
import { exposeGlobal } from "@kyr/shell/page-endpoint.ts";
import { createShellClientTransport } from "./client-transport.ts";
import { exposeDocumentBridge } from "./document-bridge.ts";

/**
 * The bridge of the native viewer views, which can neither call desktop methods nor receive events.
 */

const transport = createShellClientTransport();

/** A script in the document could otherwise keep the whole app busy with reports. */
const REPORT_INTERVAL_MS = 100;

/** Reports the first value at once, and of those that follow within the interval only the last. */
function withoutFlood<Value>(report: (value: Value) => void): (value: Value) => void {
  let isPausing = false;
  let latest: { value: Value } | undefined;

  async function reportAndPause(value: Value): Promise<void> {
    isPausing = true;
    report(value);
    // Unlike a timer, a task has no id by which the page could cancel it.
    await scheduler.postTask(() => {}, { delay: REPORT_INTERVAL_MS });
    isPausing = false;
    const next = latest;
    latest = undefined;
    if (next) void reportAndPause(next.value);
  }

  return (value) => {
    if (isPausing) latest = { value };
    else void reportAndPause(value);
  };
}

exposeDocumentBridge(transport.serveDocumentRequests);
exposeGlobal("kyrViewerEvents", {
  pageChanged: withoutFlood((page: ViewerPageReport) =>
    transport.sendViewerEvent({ type: "page-changed", page }),
  ),
  documentEdited: withoutFlood<void>(() => transport.sendViewerEvent({ type: "document-edited" })),
});
