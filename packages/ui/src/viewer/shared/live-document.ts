/*
 * Answers the main process's requests about the open document from the mounted viewer, and builds
 * the record that announces such a document. A request must first find a mounted viewer, an entry
 * and no historical version. Attention is then answered from the handle itself, while the other
 * operations go through its `live` object. Each refusal is thrown inside an async function, so the
 * caller sees a rejected promise.
 */
import type { TavriLiveDocumentRequest } from "@kyr/desktop-protocol/ipc.ts";
import type { LiveDocumentAnnouncement } from "@kyr/desktop-protocol/records.ts";
import type { MountedDocument, MountedViewer } from "./mounted.ts";
import type { LiveOps } from "./viewer-handle.ts";

/**
 * Serves one of the main process's document requests from the mounted viewer. `describeUnmounted`
 * explains why nothing is mounted.
 */
export async function serveLiveDocumentRequest(
  mounted: MountedViewer | null,
  request: TavriLiveDocumentRequest,
  describeUnmounted = () => "no document is mounted in the viewer",
): Promise<unknown> {
  if (!mounted) throw new Error(describeUnmounted());
  const { handle, entry } = mounted;
  if (!entry) {
    throw new Error(
      "the mounted viewer belongs to no open document, so nothing can be served from it",
    );
  }
  if (entry.version !== undefined) {
    throw new Error(
      `the viewer is showing version ${entry.version} of "${entry.docPath}", not the current document. Serving it would hand out a historical version as the current one, and a save would write it back over the file.`,
    );
  }
  // Stands before the `live` check because a viewer without live operations may still sample
  // attention. A handle without a sampler gives null.
  if (request.op === "attention") return handle.sampleAttention?.() ?? null;
  const { live } = handle;
  if (!live) throw new Error(`the open ${entry.docKind} viewer offers no live document operations`);
  switch (request.op) {
    case "evaluate":
      if (!live.evaluate) {
        throw new Error(
          `the open ${entry.docKind} viewer cannot run operations against its engine`,
        );
      }
      return live.evaluate(request.source, request.arg);
    case "dirty":
      // Awaited before `isDirty`, so that the answer reflects the state after typing has finished.
      if (request.isLeaving) await live.finishTyping?.();
      return live.isDirty(request.since);
    case "readBytes":
      return live.readBytes();
    case "readComments":
      // Null stands in when the viewer lacks this optional operation, whereas a missing `evaluate`
      // is an error.
      return live.readComments?.(request.since) ?? null;
    case "replaceText":
      return live.replaceText?.(request) ?? null;
    case "markSaved":
      // A throw from `markSaved` rejects the request, so null is returned only when the call
      // succeeded.
      live.markSaved(request.version);
      return null;
    default:
      // `satisfies never` stops compilation when an operation is added to the request type without
      // a case here; the throw covers an unknown one at run time.
      throw new Error(`unhandled live-document op: ${JSON.stringify(request satisfies never)}`);
  }
}

/** What the main page announces of its document; null unless it is live, current and writable. */
export function liveDocumentAnnouncement(
  entry: MountedDocument | null,
  live: LiveOps | undefined,
): LiveDocumentAnnouncement | null {
  if (!entry || !live || entry.version !== undefined || entry.readOnly) return null;
  return {
    docPath: entry.docPath,
    agentId: entry.agentId,
    kind: entry.docKind,
    capabilities: live.evaluate ? ["current-bytes", "operate-in-place"] : ["current-bytes"],
  };
}
