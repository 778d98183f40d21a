import type { JsonValue } from "@kyr/agent-protocol/wire.ts";
import type { LiveDocumentHost } from "@kyr/authoring/engine.ts";
import type { LiveHost } from "./live-host.ts";
import type { OpenDocuments } from "./open-documents.ts";

/** Finds and scripts the editors in which the person has Word documents open. */
export function wordEditors(host: LiveHost, openDocuments: OpenDocuments): LiveDocumentHost {
  return {
    async liveDocument(path) {
      const open = await openDocuments.find(path);
      if (open?.capabilities.includes("operate-in-place")) return open;
      // A holder that runs no scripts saves its edits, so that a change of the file builds on them.
      if (open) await openDocuments.save(path);
      return null;
    },
    evaluate: (sessionId, source, arg, author) =>
      host.call("evaluate", {
        sessionId,
        source,
        agentSince: host.agentSince,
        ...(arg !== undefined && { arg: arg as JsonValue }),
        ...(author && { author }),
      }),
  };
}
