import { z } from "zod";

/**
 * What a canvas page, a small page that an agent wrote, may send to the app. Its messages come from
 * untrusted script: whatever does not fit is silently dropped.
 */

export const CANVAS_SCHEME = "kyr-canvas";

// Lengths count UTF-16 code units unless bytes are named.
export const CANVAS_TITLE_MAX_LENGTH = 200;
/** Longer error messages of a page are cut to this. */
export const CANVAS_ERROR_MESSAGE_MAX_LENGTH = 2000;

/** "run" asks the agent to act now; "note" only reports what happened. */
export const CANVAS_SUBMIT_MODES = ["run", "note"] as const;
export type CanvasSubmitMode = (typeof CANVAS_SUBMIT_MODES)[number];
export const CANVAS_SUBMIT_MAX_TRIGGER_LENGTH = 64;
/** The largest payload that a page may submit, measured as JSON text in UTF-8. */
export const CANVAS_SUBMIT_MAX_BYTES = 16 * 1024;
/** The deepest level of a payload's values, its own level being 0. */
const CANVAS_SUBMIT_MAX_DEPTH = 8;
export const CANVAS_SUBMIT_MAX_RUNS_PER_PAGE = 20;
export const CANVAS_SUBMIT_MAX_NOTES_PER_PAGE = 100;
/** The notice under which a submission reaches the agent. */
export const CANVAS_SUBMITTED_TAG = "canvas-submitted";

/** The kinds of viewer that a canvas page may embed. */
export const CANVAS_VIEWER_KINDS = ["pdf", "inkwright"] as const;
export type CanvasViewerKind = (typeof CANVAS_VIEWER_KINDS)[number];

const CANVAS_MESSAGE_TYPES = [
  "canvas:ready",
  "canvas:resize",
  "canvas:open-document",
  "canvas:error",
  "canvas:submit",
  "canvas:fields",
  "canvas:viewer-announced",
  "canvas:viewer-withdrawn",
] as const;
type CanvasMessageType = (typeof CANVAS_MESSAGE_TYPES)[number];

const MAX_HEIGHT = 100_000;

/**
 * A document's path as canvas pages name it: no scheme, "..", backslash, control character or line
 * separator. The pattern is injected into canvas pages as text.
 */
export const CANVAS_DOC_PATH_PATTERN =
  /^(?![A-Za-z][A-Za-z0-9+.-]*:)(?!(?:.*\/)?\.\.(?:\/|$))[^\\\u0000-\u001f\u007f-\u009f\u2028\u2029]{1,1024}$/;

export function isCanvasDocPath(value: unknown): value is string {
  return typeof value === "string" && CANVAS_DOC_PATH_PATTERN.test(value);
}

function isCanvasSubmitMode(value: unknown): value is CanvasSubmitMode {
  return isOneOf(CANVAS_SUBMIT_MODES, value);
}

function isOneOf<T extends string>(list: readonly T[], value: unknown): value is T {
  return (list as readonly unknown[]).includes(value);
}

/** Plain JSON data. */
export type CanvasPayload =
  null | string | boolean | number | CanvasPayload[] | { [key: string]: CanvasPayload };

export interface CanvasSubmitFields {
  mode: CanvasSubmitMode;
  /** What in the page sent the data, in the page's own words. */
  trigger: string;
  payload: CanvasPayload;
}

export interface CanvasSubmitMessage extends CanvasSubmitFields {
  /** The form that was sent, as the names of its fields have it; none for what a script sends. */
  form?: string;
}

/** What the person has filled in on a page and not sent yet, by names that the page's bootstrap gives. */
export type CanvasFields = Readonly<Record<string, string>>;

/** How much text all fields of a page may have, with their names. */
const CANVAS_FIELDS_MAX_LENGTH = 200_000;

/** What the app answers to a page. */
export interface CanvasReply {
  /** "canvas:fill" has what is to be filled in again, and "canvas:taken" what the agent has got. */
  readonly type: "canvas:fill" | "canvas:taken";
  readonly fields: CanvasFields;
}

interface CanvasMessageFields {
  "canvas:ready": object;
  /** The page's content height in CSS pixels. */
  "canvas:resize": { height: number };
  "canvas:open-document": { href: string };
  "canvas:error": { message: string };
  "canvas:submit": CanvasSubmitMessage;
  "canvas:fields": { fields: CanvasFields };
  "canvas:viewer-announced": { docPath: string; kind: CanvasViewerKind };
  "canvas:viewer-withdrawn": { docPath: string };
}
export type CanvasMessage = {
  [Type in CanvasMessageType]: { type: Type; pageId: string } & CanvasMessageFields[Type];
}[CanvasMessageType];

/** The field reader for each message type. A reader that returns nothing drops the message. */
const FIELD_READERS: {
  [Type in CanvasMessageType]: (
    data: Record<string, unknown>,
  ) => CanvasMessageFields[Type] | undefined;
} = {
  "canvas:ready": () => ({}),
  "canvas:resize": ({ height }) =>
    typeof height === "number" && height >= 0 && height <= MAX_HEIGHT ? { height } : undefined,
  "canvas:open-document": ({ href }) => (isFilledText(href) ? { href } : undefined),
  "canvas:error": ({ message }) =>
    typeof message === "string"
      ? { message: message.slice(0, CANVAS_ERROR_MESSAGE_MAX_LENGTH) }
      : undefined,
  "canvas:submit": ({ mode, trigger, payload, form }) => {
    const submission = parseCanvasSubmitFields(mode, trigger, payload);
    return submission && (isFilledText(form) ? { ...submission, form } : submission);
  },
  "canvas:fields": ({ fields }) => {
    const parsed = parseCanvasFields(fields);
    return parsed && { fields: parsed };
  },
  "canvas:viewer-announced": ({ docPath, kind }) =>
    isCanvasDocPath(docPath) && isOneOf(CANVAS_VIEWER_KINDS, kind) ? { docPath, kind } : undefined,
  "canvas:viewer-withdrawn": ({ docPath }) => (isCanvasDocPath(docPath) ? { docPath } : undefined),
};

/** Parses a message that a canvas page posted; undefined when it is not a valid one. */
export function parseCanvasMessage(data: unknown): CanvasMessage | undefined {
  if (typeof data !== "object" || data === null || Array.isArray(data)) return undefined;
  const raw = data as Record<string, unknown>;
  const { type, pageId } = raw;
  if (!isOneOf(CANVAS_MESSAGE_TYPES, type) || !isFilledText(pageId)) return undefined;
  const fields = FIELD_READERS[type](raw);
  return fields && ({ type, pageId, ...fields } as CanvasMessage);
}

/** The fields, unless they are something else or too long. */
export function parseCanvasFields(value: unknown): CanvasFields | undefined {
  if (typeof value !== "object" || value === null) return undefined;
  let room = CANVAS_FIELDS_MAX_LENGTH;
  const fields = Object.entries(value);
  for (const [name, text] of fields) {
    if (typeof text !== "string") return undefined;
    room -= name.length + text.length;
  }
  return room < 0 ? undefined : Object.fromEntries(fields);
}

function isFilledText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

/** A submission with a copy of its payload, or nothing when it is out of bounds. */
export function parseCanvasSubmitFields(
  mode: unknown,
  trigger: unknown,
  payload: unknown,
): CanvasSubmitFields | undefined {
  if (!isCanvasSubmitMode(mode) || !isFilledText(trigger)) return undefined;
  if (trigger.length > CANVAS_SUBMIT_MAX_TRIGGER_LENGTH) return undefined;
  const copy = parseCanvasSubmitPayload(payload, 0);
  if (copy === undefined) return undefined;
  const { length } = new TextEncoder().encode(JSON.stringify(copy));
  return length <= CANVAS_SUBMIT_MAX_BYTES ? { mode, trigger, payload: copy } : undefined;
}

/** A copy of plain JSON data at the given level of its payload; nothing for anything else. */
function parseCanvasSubmitPayload(value: unknown, level: number): CanvasPayload | undefined {
  return copyOf(value, level, { left: CANVAS_SUBMIT_MAX_BYTES });
}

/**
 * The remaining byte budget of the copy as JSON, estimated low. A message can reference one value
 * in many places, so an unbounded copy might never finish.
 */
interface Room {
  left: number;
}

/** What even an empty text takes in JSON. */
const QUOTES = 2;

function copyOf(value: unknown, level: number, room: Room): CanvasPayload | undefined {
  room.left -= typeof value === "string" ? value.length + QUOTES : 1;
  if (level > CANVAS_SUBMIT_MAX_DEPTH || room.left < 0) return undefined;
  if (value === null || typeof value === "string" || typeof value === "boolean") return value;
  if (typeof value === "number") return Number.isFinite(value) ? value : undefined;
  if (Array.isArray(value)) return copyList(value, level + 1, room);
  return isPlainRecord(value) ? copyRecord(value, level + 1, room) : undefined;
}

function copyList(list: unknown[], level: number, room: Room): CanvasPayload[] | undefined {
  const copy: CanvasPayload[] = [];
  for (const item of list) {
    const checked = copyOf(item, level, room);
    if (checked === undefined) return undefined;
    copy.push(checked);
  }
  return copy;
}

function copyRecord(
  record: object,
  level: number,
  room: Room,
): { [key: string]: CanvasPayload } | undefined {
  const entries: [string, CanvasPayload][] = [];
  for (const [key, value] of Object.entries(record)) {
    room.left -= key.length + QUOTES;
    const checked = copyOf(value, level, room);
    if (checked === undefined) return undefined;
    entries.push([key, checked]);
  }
  // Unlike an assignment, this makes "__proto__" a member like any other.
  return Object.fromEntries(entries);
}

function isPlainRecord(value: unknown): value is object {
  if (typeof value !== "object" || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}

/** A submission as the main page passes it on. */
export const CanvasSubmissionSchema = z
  .object({
    /** The page that is on the canvas. */
    pageId: z.string().optional(),
    pageTitle: z.string(),
    /** The workspace file from which the page was made. */
    sourceFile: z.string().optional(),
    mode: z.enum(CANVAS_SUBMIT_MODES),
    trigger: z.string(),
    payload: z.unknown(),
  })
  .refine(({ mode, trigger, payload }) => parseCanvasSubmitFields(mode, trigger, payload), {
    error: "not a canvas submission: mode, trigger or payload is out of bounds",
  });
export type CanvasSubmission = z.infer<typeof CanvasSubmissionSchema>;

const INTENTS: Readonly<Record<CanvasSubmitMode, string>> = {
  run: "It is asking you to act on this now.",
  note: "It is telling you this happened; nothing is waiting on you.",
};

/** The text that describes a submission to the agent. */
export function describeCanvasSubmission(submission: CanvasSubmission): string {
  const { pageTitle, sourceFile, mode, trigger, payload } = submission;
  const source = sourceFile === undefined ? "" : ` (${sourceFile})`;
  return [
    `The canvas page "${pageTitle}"${source} sent data from the trigger "${trigger}". ${INTENTS[mode]}`,
    JSON.stringify(payload),
  ].join("\n");
}
