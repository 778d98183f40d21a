import { expect, test } from "vitest";
import {
  changesOf,
  decideAll,
  edit,
  markupOf,
  open,
  randomSource,
  read,
  reopened,
  textsOf,
} from "../testing/documents.ts";
import { mixedDocument } from "../testing/mixed-document.ts";
import { editRandomly, fingerprintOf } from "../testing/random-edits.ts";

const SEEDS = Array.from({ length: 150 }, (_, seed) => seed);
/** Fields are compared by what they are: a simple one in which somebody wrote comes back with characters. */
const SKELETON = /<(bookmark\w+|comment\w+|sectPr|pStyle|jc|hyperlink|sdt|tbl|p)\b[^>/]*/g;

async function editedWith(seed: number, author?: string) {
  const document = await open(mixedDocument());
  await edit(document, (draft) => editRandomly(draft, randomSource(seed)), author);
  return reopened(document);
}

test("rejecting random tracked edits restores text, formatting, bookmarks, fields and sections", async () => {
  const original = await open(mixedDocument());
  for (const seed of SEEDS) {
    const document = await editedWith(seed, "Bob");
    await decideAll(document, "reject");
    expect(await changesOf(document), `seed ${seed}`).toEqual([]);
    expect(await read(document, fingerprintOf), `seed ${seed}`).toEqual(
      await read(original, fingerprintOf),
    );
    expect((await markupOf(document)).match(SKELETON), `seed ${seed}`).toEqual(
      (await markupOf(original)).match(SKELETON),
    );
  }
});

test("accepting random tracked edits gives what the same edits give untracked", async () => {
  for (const seed of SEEDS) {
    const [tracked, plain] = [await editedWith(seed, "Bob"), await editedWith(seed)];
    await decideAll(tracked, "accept");
    expect(await changesOf(tracked), `seed ${seed}`).toEqual([]);
    expect(await textsOf(tracked), `seed ${seed}`).toEqual(await textsOf(plain));
    expect(await markupOf(tracked, "footnotes"), `seed ${seed}`).toEqual(
      await markupOf(plain, "footnotes"),
    );
  }
});

test("the edits of two authors, one over the other, have ids of their own and can all be rejected", async () => {
  const original = await textsOf(await open(mixedDocument()));
  for (const seed of SEEDS) {
    const document = await editedWith(seed, "Bob");
    await edit(document, (draft) => editRandomly(draft, randomSource(seed + 1000)), "Eve");
    const ids = (await markupOf(document)).match(/(?<=<(ins|del|\w+Change) id=")\d+/g) ?? [];
    expect(new Set(ids).size, `seed ${seed}`).toBe(ids.length);
    await decideAll(document, "reject");
    expect(await textsOf(document), `seed ${seed}`).toEqual(original);
  }
});
