import type { LineRange } from "@kyr/agent-protocol/citation-link.ts";
import { findShownLines, type ShownLines } from "@kyr/agent-protocol/shown-lines.ts";
import type { ConversationCitation } from "@kyr/agent-ui/chat/markdown/conversation-citations.ts";
import { baseName } from "@kyr/agent-ui/lib/base-name.ts";
import { groundingStateOf } from "@kyr/desktop-protocol/grounding.ts";
import type { CitationPassage, CitationTarget } from "@kyr/desktop-protocol/records.ts";
import { topDocument } from "../canvas/canvas-store.ts";
import { deskNow } from "../desk/desk-activity.ts";
import { deskRoot } from "../desk/desk-listing.ts";
import { workspaceDocumentPath } from "../desk/desk-state.ts";
import { desktop } from "../shared/desktop.ts";
import { chatMessages, selectedAgentId } from "../shared/selection.ts";
import { createStore, derive } from "../shared/store.ts";

// The selected job's citations of each document, and how one of them becomes a place for a viewer.

/** The id of the citation that was last opened, by job and document. */
const activeCitations = createStore<ReadonlyMap<string, string>>(new Map());

/** The job and the document in which a cited block was not found, until a later citation is looked up. */
const unverified = createStore<{ agentId: string; docPath: string } | undefined>(undefined);

/** The document in which a cited block of the selected job was not found. */
export const unverifiedCitation = derive([selectedAgentId, unverified], (agentId, citation) =>
  citation?.agentId === agentId ? citation?.docPath : undefined,
);

/** The located citations of the document on screen and the active one's index; absent without any. */
export const citationsOnScreen = derive(
  [selectedAgentId, topDocument, deskNow, deskRoot, activeCitations],
  (agentId, entry, now, root, active) => {
    if (agentId === undefined || !entry) return undefined;
    const citations = recordsOf(entry.docPath, now, root);
    if (citations.length === 0) return undefined;
    return {
      citations,
      activeIndex: indexOfId(citations, active.get(keyOf(agentId, entry.docPath))),
    };
  },
);

/** The place that a citation points at, with the id by which its record is found again. */
export function targetOf({ target, id }: ConversationCitation): CitationPassage {
  return { ...target, citationId: id };
}

/** Makes a target the active citation of its document, if it is one of the conversation's. */
export function activateCitation(target: CitationPassage, agentId: string, docPath: string): void {
  const record = recordsOf(docPath).find(isRecordOf(target));
  if (!record) return;
  activeCitations.update((active) => new Map(active).set(keyOf(agentId, docPath), record.id));
}

/** The document's active citation, or else its first, ready to show. Null when it has none. */
export async function activeCitationTarget(
  agentId: string,
  docPath: string,
): Promise<CitationTarget | null> {
  const records = recordsOf(docPath);
  const record = records[indexOfId(records, activeCitations.get().get(keyOf(agentId, docPath)))];
  return record ? resolveCitationPresentation(targetOf(record), agentId, docPath) : null;
}

/** Resolves a target together with the other citations of its document, which the viewer marks too. */
export async function resolveCitationPresentation(
  target: CitationPassage,
  agentId: string,
  docPath: string,
): Promise<CitationTarget> {
  const records = recordsOf(docPath);
  const activeIndex = records.findIndex(isRecordOf(target));
  const active = records[activeIndex];
  if (!active) return resolveCitationTarget(target, agentId, docPath, true);
  const citations = await Promise.all(
    records.map((record) =>
      resolveCitationTarget(record.target, agentId, docPath, record === active),
    ),
  );
  const shown = active.target.lines && linesShownBefore(active, active.target.lines);
  return {
    ...citations[activeIndex]!,
    ...(shown && { shown }),
    citationId: active.id,
    marks: { citations, activeIndex },
  };
}

/** Tools that change texts. */
const CHANGES_TEXTS = /^(edit|write|bash)$/;

/** The arguments with which a tool changes a piece of a text file, or writes all of it. */
interface TextChange {
  path?: string;
  oldText?: string;
  newText?: string;
  content?: string;
}

/** What the agent last knew of these lines before it cited them. */
function linesShownBefore(
  { messageId, partIndex, path }: ConversationCitation,
  lines: LineRange,
): ShownLines | undefined {
  const messages = chatMessages.get();
  const citing = messages.findIndex(({ id }) => id === messageId);
  /** The agent's edits since, the latest one last. */
  const edits: TextChange[] = [];
  for (let index = citing; index >= 0; index--) {
    const { parts } = messages[index]!;
    for (const part of parts.slice(0, index === citing ? partIndex : undefined).reverse()) {
      if (part.kind !== "tool-call" || part.status !== "ok") continue;
      if (CHANGES_TEXTS.test(part.toolName)) {
        const change: TextChange = { ...(part.args as TextChange | undefined) };
        // A command may have changed any file.
        if (change.path === undefined) return undefined;
        if (baseName(change.path) !== baseName(path)) continue;
        if (change.content !== undefined) return edited({ first: 1, text: change.content }, edits);
        edits.unshift(change);
      }
      const shown = typeof part.result === "string" && findShownLines(part.result, path, lines);
      if (shown) return edited(shown, edits);
    }
  }
  return undefined;
}

/** The lines after these edits. Nothing if one was made elsewhere in the file, as it may have moved them. */
function edited({ first, text }: ShownLines, edits: readonly TextChange[]): ShownLines | undefined {
  let now = text;
  for (const { oldText, newText } of edits) {
    if (oldText === undefined || newText === undefined || !now.includes(oldText)) return undefined;
    now = now.replaceAll(oldText, () => newText);
  }
  return { first, text: now };
}

/** Gives a cited block its page and rectangles. One that is not found keeps those of its link. */
async function resolveCitationTarget(
  target: CitationPassage,
  agentId: string,
  docPath: string,
  reportVerification: boolean,
): Promise<CitationPassage> {
  if (target.block === undefined) return target;
  const resolution = await desktop().resolveCitationBlock(agentId, docPath, target.block);
  if (reportVerification) {
    const isUnknown = !resolution.ok && groundingStateOf(resolution) === "mismatch";
    unverified.set(isUnknown ? { agentId, docPath } : undefined);
  }
  if (!resolution.ok) return target;
  const { pageIndex, rects, pointer, blockText, row, textOnPage } = resolution;
  return {
    ...target,
    pageIndex,
    rects,
    ...(pointer !== undefined && { pointer }),
    ...(blockText !== undefined && { blockText }),
    ...(row !== undefined && { row }),
    ...(textOnPage !== undefined && { textOnPage }),
  };
}

function recordsOf(
  docPath: string,
  now = deskNow.get(),
  root = deskRoot.get(),
): readonly ConversationCitation[] {
  const path = workspaceDocumentPath(docPath, root) ?? docPath;
  return now.passages.get(path) ?? [];
}

/** The index of the record with this id, or of the first record when it is not found. */
function indexOfId(records: readonly ConversationCitation[], wanted: string | undefined): number {
  return Math.max(
    0,
    records.findIndex(({ id }) => id === wanted),
  );
}

function isRecordOf(target: CitationPassage): (record: ConversationCitation) => boolean {
  if (target.citationId !== undefined) return ({ id }) => id === target.citationId;
  return (record) => placeOf(record.target) === placeOf(target);
}

function placeOf({ pageIndex, block, rects, lines }: CitationPassage): string {
  return JSON.stringify([pageIndex, block, rects, lines]);
}

function keyOf(agentId: string, docPath: string): string {
  return JSON.stringify([agentId, docPath]);
}
