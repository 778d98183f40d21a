import type {
  Code,
  Construct,
  Event,
  Extension,
  State,
  TokenizeContext,
} from "micromark-util-types";

/** Applies wherever the parser has stopped for a construct and found none. */
const plainText: Construct = {
  name: "plainText",
  tokenize(effects, ok) {
    const inside: State = (code) => {
      if (mayStartConstruct(this, code)) {
        effects.exit("data");
        return ok(code);
      }
      effects.consume(code);
      return inside;
    };
    return (code) => {
      effects.enter("data");
      effects.consume(code);
      return inside;
    };
  },
  resolveTo: joinLastTexts,
};

/** Far more than any real paragraph has. */
const MAX_PARAGRAPH_MARKS = 2000;

/** By paragraph, because each is parsed in a context of its own. */
const marks = new WeakMap<TokenizeContext, number>();

/** Stops the parser before it searches backwards from too many marks. */
function countMarks(context: TokenizeContext, count: number): void {
  const total = (marks.get(context) ?? 0) + count;
  marks.set(context, total);
  if (total > MAX_PARAGRAPH_MARKS) throw new Error("This Markdown text is too intricate.");
}

/** Looks ahead over a run of emphasis. Before a space it opens nothing, so it counts only once. */
const emphasisLimit: Construct = {
  name: "emphasisLimit",
  tokenize(effects, _, nok) {
    let length = 0;
    return (mark) => {
      const run: State = (code) => {
        if (code !== mark) {
          const isBeforeSpace = code === null || code <= SPACE;
          countMarks(this, isBeforeSpace ? 1 : length);
          return nok(code);
        }
        length++;
        effects.consume(code);
        return run;
      };
      effects.enter("data");
      return run(mark);
    };
  },
};

/** Comes after the construct for links, because a bracket that closes one finds its partner at once. */
const bracketLimit: Construct = {
  name: "bracketLimit",
  add: "after",
  tokenize(_, __, nok) {
    countMarks(this, 1);
    return nok;
  },
};

const code = (character: string) => character.charCodeAt(0);

/** The parser's own codes for tabs and line endings are lower. */
const SPACE = code(" ");

/**
 * A syntax extension that changes no result and keeps parsing linear. Any word may begin an email
 * address, so the parser cuts text into a token for each word. Left alone, it joins them at the end,
 * and moves the rest of the paragraph once for every stretch of text. This joins them as they come.
 * Parsing a text with thousands of open marks throws an error: only the parser knows for certain which
 * characters are marks, and which of them stand in one paragraph.
 */
export const LINEAR_MARKDOWN: Extension = {
  text: {
    null: [plainText],
    [code("*")]: emphasisLimit,
    [code("_")]: emphasisLimit,
    [code("~")]: emphasisLimit,
    [code("]")]: bracketLimit,
  },
};

/** `LINEAR_MARKDOWN` as a remark plugin. */
export function remarkLinear(this: { data(): object }): undefined {
  const data: { micromarkExtensions?: Extension[] } = this.data();
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), LINEAR_MARKDOWN];
}

function mayStartConstruct(context: TokenizeContext, code: Code): boolean {
  if (code === null) return true;
  const constructs = context.parser.constructs.text[code] ?? [];
  return (Array.isArray(constructs) ? constructs : [constructs]).some(
    ({ previous }) => !previous || previous.call(context, context.previous),
  );
}

/** Each token has two events, its entry and its exit. */
function joinLastTexts(events: Event[]): Event[] {
  const before = events.at(-3)?.[1];
  if (before?.type !== "data") return events;
  before.end = events.at(-1)![1].end;
  events.length -= 2;
  return events;
}
