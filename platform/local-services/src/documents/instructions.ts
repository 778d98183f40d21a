import { z } from "zod";
import { Refusal } from "../server/route.ts";

/**
 * The instructions that this service carries out. Every object is strict: a member that is not named
 * here asks for something that the service can't do, and ignoring it would pretend otherwise.
 */

/** The most pages of one result. */
export const MAX_PAGES = 10_000;

const actions = z
  .array(z.strictObject({ type: z.literal("rotate"), rotateBy: z.int().multipleOf(90) }))
  .optional();

const filePart = z.strictObject({
  /** The name of an uploaded file. */
  file: z.string(),
  pages: z.strictObject({ start: z.int().optional(), end: z.int().optional() }).optional(),
  actions,
});

const blankPart = z.strictObject({
  page: z.literal("new"),
  pageCount: z.int().min(1).max(MAX_PAGES).optional(),
  actions,
});

const off = z.literal(false).optional();

const output = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("pdf") }),
  z.strictObject({ type: z.literal("markdown") }),
  z.strictObject({
    type: z.literal("json-content"),
    plainText: z.literal(true).optional(),
    structuredText: off,
    keyValuePairs: off,
    tables: off,
  }),
]);

const wholeSchema = z.strictObject({
  parts: z.array(z.looseObject({})).min(1),
  actions,
  output: output.default({ type: "pdf" }),
});

const parseSchema = z.strictObject({
  mode: z.literal("text"),
  output: z.strictObject({ format: z.literal("markdown") }).optional(),
});

export type FilePart = z.infer<typeof filePart>;
export type Part = FilePart | z.infer<typeof blankPart>;
export type BuildInstructions = Omit<z.infer<typeof wholeSchema>, "parts"> & { parts: Part[] };

/** Checks the instructions of a build. */
export function readBuildInstructions(value: unknown): BuildInstructions {
  const whole = check(wholeSchema, value);
  const parts = whole.parts.map((part, index) =>
    check<Part>("page" in part ? blankPart : filePart, part, ["parts", index]),
  );
  return { ...whole, parts };
}

/** Checks that the instructions of a parse ask for plain text as Markdown. */
export function checkParseInstructions(value: unknown): void {
  check(parseSchema, value);
}

/** The refusal of something that only the real cloud service does. */
export function notSupported(what: string): Refusal {
  return new Refusal(501, "not_supported_locally", `The local services don't support ${what}.`);
}

function check<Value>(schema: z.ZodType<Value>, value: unknown, at: PropertyKey[] = []): Value {
  const { data, error } = schema.safeParse(value, { reportInput: true });
  if (!error) return data;
  const placeOf = ({ path }: z.core.$ZodIssue) => [...at, ...path].join(".") || "the instructions";
  for (const issue of error.issues) {
    const asked = unsupportedIn(issue);
    if (asked) throw notSupported(`${asked} in ${placeOf(issue)}`);
  }
  const issue = error.issues[0]!;
  throw new Refusal(400, "invalid_request", `${placeOf(issue)}: ${issue.message}`);
}

/** What a failed check asked for, when it is well-formed but beyond this service. */
function unsupportedIn(issue: z.core.$ZodIssue): string | undefined {
  if (issue.code === "unrecognized_keys") return issue.keys.join(", ");
  if (issue.code === "invalid_value") return JSON.stringify(issue.input) ?? "the default";
  if (issue.code === "invalid_union") return "this format";
  const isAddress = issue.path.at(-1) === "file" && typeof issue.input === "object";
  return isAddress ? "a URL" : undefined;
}
