import { type KeyPress, keyChord } from "@kyr/node-kit/key-chord.ts";
import { z } from "zod";

/** After a key or press of the person, the next one may follow within this time. */
export const LONGEST_BREAK_MS = 5000;

/** What a viewer page reports by itself. */
export const ViewerEventSchema = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("page-changed"),
    /** `pageIndex` is counted from 0. */
    page: z.object({ pageIndex: z.number(), pageCount: z.number() }),
  }),
  z.object({ type: z.literal("document-edited") }),
  /** Whether the person's changes are tracked. */
  z.object({ type: z.literal("document-reviewed"), isReviewed: z.boolean() }),
]);
export type ViewerEvent = z.infer<typeof ViewerEventSchema>;
export type ViewerPageReport = Extract<ViewerEvent, { type: "page-changed" }>["page"];

/** What somebody has typed for a document, and where it belongs if they went elsewhere before. */
export const TypedPieceSchema = z.object({
  text: z.string(),
  place: z.enum(["start", "end", "search"]).optional(),
});
export type TypedPiece = z.infer<typeof TypedPieceSchema>;

/** How long the keyboard may be on its way from one page to another. */
export const LONGEST_MOVE_MS = 5000;

/** Where keys lead that are pressed with Control or Command. */
const PLACES: Record<string, TypedPiece["place"]> = { Home: "start", End: "end", f: "search" };

/** Where a key leads in a document, if what is typed after it belongs there. */
export function placeOfKey(event: KeyPress): TypedPiece["place"] {
  const [, key = ""] = /^(?:Control|Meta)\+(\w+)$/.exec(keyChord(event)) ?? [];
  return PLACES[key];
}

/** The most UTF-16 code units of a document's text that an attention record carries. */
const ATTENTION_TEXT_BUDGET = 600;

export interface AttentionText {
  text: string;
  truncated: boolean;
}

export function budgetAttentionText(value: string): AttentionText {
  return {
    text: value.slice(0, ATTENTION_TEXT_BUDGET),
    truncated: value.length > ATTENTION_TEXT_BUDGET,
  };
}

// The page samples a document while it is being edited, so a malformed field counts as absent and
// the other fields are kept.
const lenientNumber = z.number().optional().catch(undefined);
const AttentionTextWire = z.object({ text: z.string().min(1), truncated: z.boolean().optional() });

/** What the person selects or points at in the document on screen, as its page reports it. */
const AttentionWireSchema = z.object({
  selection: AttentionTextWire.extend({
    startPageIndex: lenientNumber,
    endPageIndex: lenientNumber,
  })
    .optional()
    .catch(undefined),
  cursor: z.object({ line: z.number(), column: z.number() }).optional().catch(undefined),
  annotation: z
    .object({
      kind: z.string(),
      pageIndex: z.number(),
      contents: AttentionTextWire.optional().catch(undefined),
    })
    .optional()
    .catch(undefined),
  /** The viewer tool in use. */
  tool: z.string().optional().catch(undefined),
});

export interface ViewerAttention {
  selection?: AttentionText & { startPageIndex?: number; endPageIndex?: number };
  cursor?: { line: number; column: number };
  annotation?: { kind: string; pageIndex: number; contents?: AttentionText };
  tool?: string;
}

/** The attention with every text cut to the budget; null when the page's answer is not a record. */
export function parseAttention(value: unknown): ViewerAttention | null {
  const { data } = AttentionWireSchema.safeParse(value);
  if (!data) return null;
  const { selection, cursor, annotation, tool } = data;
  return withoutAbsent({
    selection: selection && withoutAbsent({ ...selection, ...budgeted(selection) }),
    cursor,
    annotation:
      annotation &&
      withoutAbsent({
        ...annotation,
        contents: annotation.contents && budgeted(annotation.contents),
      }),
    tool,
  });
}

function budgeted({ text, truncated }: z.infer<typeof AttentionTextWire>): AttentionText {
  const cut = budgetAttentionText(text);
  return { text: cut.text, truncated: cut.truncated || truncated === true };
}

/** The record without the members that are undefined. */
function withoutAbsent<T extends object>(record: T): { [K in keyof T]: Exclude<T[K], undefined> } {
  const present = Object.entries(record).filter(([, value]) => value !== undefined);
  return Object.fromEntries(present) as { [K in keyof T]: Exclude<T[K], undefined> };
}

/** Whether the attention holds any information. */
export function hasAttention(attention: ViewerAttention | null): attention is ViewerAttention {
  if (!attention) return false;
  const { selection, cursor, annotation, tool } = attention;
  return [selection, cursor, annotation, tool].some((part) => part !== undefined);
}
