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

/**
 * A syntax extension that changes no result and keeps parsing linear. Any word may begin an email
 * address, so the parser cuts text into a token for each word. Left alone, it joins them at the end,
 * and moves the rest of the paragraph once for every stretch of text. This joins them as they come.
 */
export const JOINED_TEXT: Extension = { text: { null: [plainText] } };

/** `JOINED_TEXT` as a remark plugin. */
export function remarkJoinedText(this: { data(): object }): undefined {
  const data: { micromarkExtensions?: Extension[] } = this.data();
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), JOINED_TEXT];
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
