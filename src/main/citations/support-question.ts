import { basename } from "node:path";
import type { BlockRevision } from "@kyr/agent-runtime/citations/located-block.ts";
import type { JudgeQuestion } from "@kyr/harness/llm/vud-client.ts";
import { revisionStatus } from "./revision-lines.ts";

/** A passage that an answer cites for a claim. */
export interface SupportPassage {
  text: string;
  /** Relative to the workspace. */
  docPath: string;
  /** Counted from 0; only for a passage that lies on a fixed page. */
  pageIndex?: number;
  /** The tracked changes; only for a document that can have them. */
  revisions?: readonly BlockRevision[];
}

/** What the judge is shown. */
export interface SupportState extends Record<string, string> {
  claim: string;
  passage: string;
  source: string;
}

const SUPPORT_QUESTION: JudgeQuestion = {
  type: "noul",
  instructions: "The passage supports the claim.",
  criteria: {
    true: "The passage states what the claim states: the same fact, value, party, period, or rule. The claim may reword it, summarise it, or state only part of what the passage says.",
    false:
      "The passage does not state it: it is about something else, it states a different value, party, or period than the claim gives, or the claim says something the passage does not.",
  },
};

/** The question whether the claim relies on one of several passages, counted from 1. */
function relevanceQuestion(passage: number): JudgeQuestion {
  return {
    type: "noul",
    instructions: `Passage [${passage}] contains information the claim relies on.`,
    criteria: {
      true: `Passage [${passage}] states at least one fact, value, party, date, period, or rule that the claim asserts, about the same document, agreement, or party the claim attributes it to.`,
      false: `Nothing the claim asserts is stated in passage [${passage}]: it is about a different subject, or a different document, agreement, or party than the claim names, or it only shares general wording.`,
    },
  };
}

/** The name of the question about one of several passages, counted from 0. */
export function relevanceName(index: number): string {
  return `relevant${index}`;
}

/** The questions about a claim that cites this many passages, by name. */
export function supportQuestions(passageCount: number): Record<string, JudgeQuestion> {
  const questions: Record<string, JudgeQuestion> = { supported: SUPPORT_QUESTION };
  if (passageCount === 1) return questions;
  for (let index = 0; index < passageCount; index++) {
    questions[relevanceName(index)] = relevanceQuestion(index + 1);
  }
  return questions;
}

/** Puts a claim and its passages into words. Equal questions give equal states. */
export function supportState(claim: string, passages: readonly SupportPassage[]): SupportState {
  const labels = passages.map((passage) => sourceLabel(passage, passages));
  const texts = passages.map(({ text, revisions }) =>
    revisions ? `${text}\n[${revisionStatus(revisions)}]` : text,
  );
  const passage =
    texts.length === 1
      ? texts[0]!
      : texts.map((text, index) => `[${index + 1}] ${labels[index]}:\n${text}`).join("\n\n");
  return { claim, passage, source: labels.join("; ") };
}

/** The document's name, distinguished from others of that name, and the page. */
function sourceLabel(
  { docPath, pageIndex }: SupportPassage,
  passages: readonly SupportPassage[],
): string {
  const name = basename(docPath);
  const namesakes = [...new Set(passages.map((passage) => passage.docPath))].filter(
    (path) => basename(path) === name,
  );
  const number = namesakes.length > 1 ? ` (${namesakes.indexOf(docPath) + 1})` : "";
  const page = pageIndex === undefined ? "" : `, page ${pageIndex + 1}`;
  return `${name}${number}${page}`;
}
