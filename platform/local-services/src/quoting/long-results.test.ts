/*
 * Checks that pathsIn and notSearched still find the last line of a result behind a million
 * characters of filler, without timing out.
 */
import { expect, test } from "vitest";
import { pathsIn } from "./documents.ts";
import { notSearched } from "./wording.ts";

test.each(["\n", " ", "Not read: "])(
  "a tool's result of a million characters of %j holds up nothing",
  (piece) => {
    const filling = piece.repeat(1_000_000 / piece.length);
    expect(pathsIn(`${filling}x\n- a b.pdf `)).toContain("a b.pdf");
    expect(notSearched([`${filling}x\nNot read: page 2 (no text).`])).toContain("page 2");
  },
);
