import type { Draft } from "@kyr/agent-ui/lib/draft.ts";
import type { CanvasPage } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import {
  type CanvasFields,
  type CanvasReply,
  type CanvasSubmitMessage,
  parseCanvasFields,
} from "@kyr/desktop-protocol/canvas-messages.ts";
import { pageField } from "@kyr/desktop-protocol/typed-words.ts";
import { desktop } from "../shared/desktop.ts";
import { draftsRead, keptDrafts } from "../shared/kept-words.ts";

// What the person has filled in on the agent's pages. It is kept by a page's content, as one text.

/** What to fill in on a page that has just loaded. */
export async function savedFields(agentId: string, page: CanvasPage): Promise<CanvasReply> {
  await draftsRead(desktop(), agentId);
  return { type: "canvas:fill", fields: filledFields(agentId, page) };
}

export function keepFields(agentId: string, page: CanvasPage, fields: CanvasFields): void {
  const isEmpty = Object.keys(fields).length === 0;
  draftOf(agentId, page).set(isEmpty ? "" : JSON.stringify(fields));
}

/** What the person has filled in on a page that sends something. */
export function fieldsAtSubmission(
  agentId: string,
  page: CanvasPage,
  { mode, form }: CanvasSubmitMessage,
): CanvasFields {
  // A script may send a note at each change, while the person is still filling in the page.
  return mode === "note" && form === undefined ? {} : filledFields(agentId, page);
}

/** Those of the fields that a submission sends: those of its form, or else the texts that the payload has. */
export function sentFields(
  filled: CanvasFields,
  { form, payload }: CanvasSubmitMessage,
): CanvasFields {
  const sent = JSON.stringify(payload);
  const isSent = ([key, text]: [string, string]) =>
    form === undefined
      ? sent.includes(JSON.stringify(text.trim())) || (isHtml(key) && hasWordsOf(text, sent))
      : key.startsWith(`[${JSON.stringify(form)},`);
  return Object.fromEntries(Object.entries(filled).filter(isSent));
}

/** Whether the field is a text that the person has corrected in place. Such a text has markup. */
function isHtml(key: string): boolean {
  return /,"html"\] \d+$/.test(key);
}

/** Whether JSON has the words of a text with markup, whose lines a page may break as it likes. */
function hasWordsOf(html: string, json: string): boolean {
  const { textContent } = new DOMParser().parseFromString(html, "text/html").body;
  const letters = withoutSpaces(JSON.stringify(textContent)).slice(1, -1);
  return letters !== "" && withoutSpaces(json).includes(letters);
}

function withoutSpaces(json: string): string {
  return json.replace(/\\[nrt]|\s/g, "");
}

/** Keeps fields no longer that the agent has got, unless they have been changed since. */
export function dropSentFields(agentId: string, page: CanvasPage, sent: CanvasFields): CanvasReply {
  const fields = Object.entries(filledFields(agentId, page));
  const unsent = fields.filter(([key, text]) => text !== sent[key]);
  keepFields(agentId, page, Object.fromEntries(unsent));
  return { type: "canvas:taken", fields: sent };
}

/**
 * Fills in again what stood on a page when it sent something in vain: it may have emptied any of its fields
 * then.
 */
export function giveBackFields(
  agentId: string,
  page: CanvasPage,
  before: CanvasFields,
): CanvasReply {
  const since = Object.entries(filledFields(agentId, page)).filter(([, text]) => text !== "");
  keepFields(agentId, page, { ...before, ...Object.fromEntries(since) });
  return { type: "canvas:fill", fields: before };
}

function filledFields(agentId: string, page: CanvasPage): CanvasFields {
  try {
    return parseCanvasFields(JSON.parse(draftOf(agentId, page).read())) ?? {};
  } catch {
    return {};
  }
}

function draftOf(agentId: string, { contentHash, pageId }: CanvasPage): Draft {
  return keptDrafts(desktop(), agentId)(pageField(contentHash ?? pageId));
}
