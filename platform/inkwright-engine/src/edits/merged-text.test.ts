/*
 * Checks how a change from one text to another is made in a third version that others may have
 * edited meanwhile. Each case writes the three versions as short strings, which are split into
 * tokens, merged and joined again for comparison with the expected string. The callbacks are
 * fixed, so the outcome depends on the tokens and their order alone.
 */
import { expect, test } from "vitest";
import { mergedText, type Token } from "./merged-text.ts";

/** Words, gaps, full stops, markers such as "<a>", and "¶" for the end of a paragraph. */
function tokensOf(text: string): Token[] {
  // Markers are matched before words, so "<a>" stays one token. Markers and "¶" have no text, and
  // only "¶" ends a block. Characters that fit none of the patterns are dropped, so a case can't
  // use a comma, for example.
  return (text.match(/<\w+>|\w+|\s+|[.¶]/g) ?? []).map((id) => ({
    id,
    look: "",
    text: /^[<¶]/.test(id) ? "" : id,
    endsBlock: id === "¶",
  }));
}

// In the case of "per box", only "per" is still found in the current text. Adding "box" right
// behind it would give "perbox", so the merge tries again with the lost gap in front and gets "per
// box".
test.each([
  [
    "words between markers that others have removed come back",
    { before: "end", after: "pay <a>thirty days<b> late end", current: "our end" },
    "our pay <a>thirty days<b> late end",
  ],
  [
    "so do words beside markers that only the text before had",
    { before: "<a><b>end", after: "pay <a>thirty days<b> late end", current: "our end" },
    "our pay thirty days late end",
  ],
  [
    "a sentence comes back in front of another one with the markers in it",
    { before: "<a><b>end", after: "pay <a>thirty days<b> late end", current: "<a><b>our end" },
    "pay <a>thirty days<b> late our end",
  ],
  [
    "what moves is a marker, and no words that others have written",
    {
      before: "theirs <a>signed <b><c>at ",
      after: "<a><b><c>theirs ",
      current: "theirs <a>signed <b><c>on ",
    },
    "<a><b><c>theirs on",
  ],
  [
    "words come back though others have added some of them",
    { before: "end", after: "pay <a>late<b> end", current: "pay late today end" },
    "pay late today pay <a>late<b> end",
  ],
  [
    "words come back though others have used them in a longer text",
    { before: "1 2", after: "1 the dog 2", current: "1 the cat and their big dog 2" },
    "1 the dog the cat and their big dog 2",
  ],
  [
    "what others have brought back, and more, doesn't come back twice",
    { before: "1 2", after: "1 <a>pay late<b> 2", current: "1 <a>pay <c>late<b> today 2" },
    "1 <a>pay <c>late<b> today 2",
  ],
  [
    "a word comes back with the gap before it that another program has left out",
    { before: "per ", after: "per box", current: "per" },
    "per box",
  ],
  [
    "a word is replaced without the gap behind it that another program has left out",
    { before: "Ten ", after: "Price", current: "Ten" },
    "Price",
  ],
  [
    "a word comes back before a marker whose other side has the word that it replaces",
    { before: "thirty <a>ten of", after: "thirty days<a> of", current: "thirty <a>ten of us" },
    "thirty days<a> of us",
  ],
  [
    "a paragraph that others have written in the place of one of several keeps its full stop",
    {
      before: "One.¶My first.¶My last.¶",
      after: "One.¶",
      current: "One.¶Call the bank.¶My last.¶",
    },
    "One.¶Call the bank.¶",
  ],
  [
    "a word that others have written, too, isn't replaced in a new paragraph of theirs",
    {
      before: "Call the bank¶",
      after: "Dear Mrs Hale¶",
      current: "Nobody was here¶Lock the¶",
    },
    "Nobody was here¶Lock the¶",
  ],
  [
    "a paragraph moves, though others have written in the next one",
    {
      before: "Order keys.¶Call Ann.¶Pay rent.¶",
      after: "Call Ann.¶Order keys.¶Pay rent.¶",
      current: "Order keys.¶Call Ann.¶Pay the rent.¶",
    },
    "Call Ann.¶Order keys.¶Pay the rent.¶",
  ],
  [
    "a marker goes when another program has written it before others",
    { before: "fixed<a><b>", after: "fixed<a>", current: "fixed<b><a>" },
    "fixed<a>",
  ],
])("%s", (_, { before, after, current }, result) => {
  const merged = mergedText({
    before: tokensOf(before),
    after: tokensOf(after),
    current: tokensOf(current),
    // Every piece that is found again counts as left alone by others, so this check never stops a
    // removal.
    isUntouched: () => true,
    // Isn't consulted here, since no token of these cases is marked as a table or other block.
    isSameBlock: () => false,
    merged: (_old, _new, now) => now,
  });
  // Joins the ids rather than the texts, as markers and paragraph ends have empty texts and their
  // places would go unchecked.
  expect(merged.map(({ id }) => id).join("")).toBe(result);
});
