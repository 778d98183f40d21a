import type { ChatPart, CitationPassage } from "@kyr/desktop-protocol/records.ts";
import { createContext } from "react";
import type { ConversationCitation } from "./conversation-citations.ts";
import type { GroundingBatch } from "./grounding-batch.ts";

/** Opens the place that a clicked citation names. */
export type CitationClickHandler = (target: CitationPassage, docPath: string) => void;

/** Opens the target of a link. It may return a promise. */
export type LinkHandler = (target: string) => unknown;

/** Returns a spoken name for a supported citation, where the passage has a known one. */
export type CitationSourceLabel = (docPath: string, passage: string) => string | undefined;

/** A citation to bring into view. `requestId` grows with every request, also for the same one. */
export type FocusedCitation = ConversationCitation & {
  readonly requestId: number;
  /** The person has turned from the document to the chat. */
  readonly takesKeyboard?: boolean;
};

/** A focused citation with the part that holds it, if that is in the transcript. */
export type CitationFocus = FocusedCitation & { readonly part?: ChatPart };

/** Which part of which message is being rendered. */
export interface CitationIdentity {
  readonly messageId: string;
  readonly partIndex: number;
}

/** What a citation mark needs to check itself. */
export interface CitationChecks {
  /** Whether a cited document is in the job's workspace. */
  readonly checkPath?: (docPath: string) => Promise<{ readonly exists: boolean }>;
  readonly grounding?: GroundingBatch;
  /** Nothing is checked while the text around the mark still grows. */
  readonly streaming: boolean;
  /** The Markdown of the text part around the mark, once it is complete. */
  readonly source?: string;
}

/** Receives the clicks on citations. */
export const CitationClickContext = createContext<CitationClickHandler | undefined>(undefined);

/** Names supported citations for screen readers. */
export const CitationSourceLabelContext = createContext<CitationSourceLabel | undefined>(undefined);

/** Opens links outside the app. */
export const ExternalLinkContext = createContext<LinkHandler | undefined>(undefined);

/** Opens local files in the app's viewers. */
export const ExternalDocumentLinkContext = createContext<LinkHandler | undefined>(undefined);

/** The focused citation of the whole transcript. */
export const CitationFocusContext = createContext<CitationFocus | undefined>(undefined);

/** The focused citation, only inside the text part that holds it. */
export const PartCitationFocusContext = createContext<CitationFocus | undefined>(undefined);

/** The part that the marks below belong to. */
export const CitationIdentityContext = createContext<CitationIdentity | undefined>(undefined);

/** Where the section of the text part that the marks below belong to starts in its source. */
export const SectionOffsetContext = createContext(0);

/** Provided by the chat window, and again by each text part with its own source. */
export const CitationChecksContext = createContext<CitationChecks>({ streaming: false });
