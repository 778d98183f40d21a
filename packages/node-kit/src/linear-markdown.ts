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
      // The parser comes to each mark of a run that opens nothing, but it was counted with the first.
      const isEscaped = this.events.at(-1)?.[1].type === "characterEscape";
      if (this.previous === mark && !isEscaped) return nok(mark);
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

const code = (character: string) => character.charCodeAt(0);

/**
 * How many marks cost as much as one after which the parser has read on to the end of the paragraph: what
 * looked like a comment in HTML, or like a link with a title, and was never closed.
 */
const LONG_SEARCH = 20;

/**
 * Comes after the constructs that begin with the same mark, so it counts only those that weren't closed.
 * `longSearches` are the characters after the mark that make the parser read on.
 */
function unclosedLimit(cost: number, longSearches: string): Construct {
  const characters = Array.from(longSearches, code);
  return {
    name: "unclosedLimit",
    add: "after",
    tokenize(effects, _, nok) {
      return (mark) => {
        effects.enter("data");
        effects.consume(mark);
        return (next) => {
          countMarks(this, next !== null && characters.includes(next) ? LONG_SEARCH : cost);
          return nok(next);
        };
      };
    },
  };
}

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
    [code("]")]: unclosedLimit(1, "("),
    [code("<")]: unclosedLimit(0, "!?"),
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
