/*
 * Builds the table of socket methods that find, read, script and save documents. liveDocument
 * answers with a record whose sessionId the later calls send back; they resolve it again on every
 * call, so a handle from before the latest announcement is refused. What an editor started from is
 * kept in the host's diskRevisions, where replaceText looks it up and noteWrite records writes by
 * agents. The two PDF methods take a path instead and also serve files that aren't open.
 */
import type { LIVE_DOCUMENT_RPC_METHOD } from "@kyr/agent-protocol/live-document.ts";
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import { readRegularFile } from "@kyr/node-kit/files.ts";
import {
  findHolderOnceLoaded,
  type HeldDocument,
  newId,
  readLiveBytes,
  recordOf,
  requireCapability,
  resolveHandle,
} from "./held-documents.ts";
import { requireCaller } from "./live-callers.ts";
import { saveSession } from "./live-document-save.ts";
import { assertFitsInLine, type PdfServices, pdfSave, pdfSnapshot } from "./native-pdf-methods.ts";
import {
  optionalNumber,
  optionalString,
  type RpcHandler,
  type RpcParams,
  requireString,
} from "./rpc-params.ts";

/** The socket methods that read, script and save documents. */
export function createDocumentHandlers(
  host: PdfServices,
): Record<keyof typeof LIVE_DOCUMENT_RPC_METHOD, RpcHandler> {
  return {
    async liveDocument({ path, token }) {
      // Undefined means that no token was sent, null that the token isn't recognised. Merging the
      // two would let a stale token pass for a request without one.
      const agentId = token === undefined ? token : (host.resolveCaller(token)?.agentId ?? null);
      const held = await findHolderOnceLoaded(host, path, agentId);
      return held ? recordOf(held) : null;
    },
    evaluate: (params) => evaluate(host, params),
    async readBytes({ sessionId }) {
      const { bytes } = await readLiveBytes(await resolveHandle(host, sessionId));
      // The bytes travel as a JSON list on a single line, where one byte can take four characters
      // ("255,"), so the size is checked before they are returned.
      assertFitsInLine(
        bytes.length,
        "can't be read while it has unsaved edits. Save it with save_document, then read it again.",
      );
      return bytes;
    },
    async replaceText({ sessionId, from, to, count, ...params }) {
      const agentSince = optionalNumber(params, "replaceText", "agentSince");
      const held = await resolveHandle(host, sessionId);
      // The person would have to choose between this change and what the editor lacks.
      if (!(await isUpToDate(host, held))) return false;
      const replacement = { from: String(from), to: String(to), count: Number(count), agentSince };
      return held.source.request({ id: newId(), op: "replaceText", ...replacement });
    },
    noteWrite({ token, ...params }) {
      requireCaller(host.resolveCaller, token);
      const [from, to] = ["from", "to"].map((name) => requireString(params, "noteWrite", name));
      // Without a time from the caller, the agent's work counts from now.
      const agentSince = optionalNumber(params, "noteWrite", "agentSince") ?? Date.now();
      host.diskRevisions.noteWrite({ from: from!, to: to!, agentSince });
      return null;
    },
    // Turns a conflict into an error, since a socket caller has no way here to agree to an
    // overwrite. Only a literal true counts as unasked.
    async save({ sessionId, isUnasked }) {
      const outcome = await saveSession(host, sessionId, isUnasked === true);
      if (outcome.status !== "conflict") return outcome.result;
      throw new Error(
        `"${outcome.docPath}" changed on disk since it was opened, so nothing was written. Read the document again before saving it.`,
      );
    },
    pdfSnapshot: (params) => pdfSnapshot(host, params),
    pdfSave: (params) => pdfSave(host, params),
  };
}

/** Whether an editor has started from the file as it is now. */
function isUpToDate(
  { diskRevisions }: PdfServices,
  { canonical, source }: HeldDocument,
): Promise<boolean> {
  // Reading and comparing run as one task under the file's real path, so other work serialized on
  // that file can't come between them.
  return diskRevisions.serialize(canonical, async () => {
    const disk = revisionOf(await readRegularFile(canonical));
    // The base belongs to this one editor. Without a recorded base the comparison is with
    // undefined and gives false.
    return disk === diskRevisions.base(canonical, source.id)?.revision;
  });
}

async function evaluate(host: PdfServices, params: RpcParams): Promise<unknown> {
  const { source, announcement } = await resolveHandle(host, params.sessionId);
  // The document must declare the capability and its source must have the function. The order
  // decides which of the two errors is told when both are lacking.
  requireCapability(announcement, "operate-in-place");
  if (!source.evaluate) {
    throw new Error(
      `the mount holding "${announcement.docPath}" cannot run a script against its engine — it is served by a source that offers no evaluate.`,
    );
  }
  return source.evaluate({
    source: String(params.source),
    arg: params.arg,
    timeoutMs: optionalNumber(params, "evaluate", "timeoutMs"),
    author: optionalString(params, "evaluate", "author"),
    agentSince: optionalNumber(params, "evaluate", "agentSince"),
  });
}
