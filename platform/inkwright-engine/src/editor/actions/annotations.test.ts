/*
 * Builds small documents in memory, reads them back as package states and checks two results of
 * the annotation code. One is that a card is traced from one version of a document to another; the
 * other is the paragraph that a card points to.
 */
import { expect, test } from "vitest";
import { plainTextOf } from "../../model/pieces.ts";
import { mustLocate } from "../../model/stories.ts";
import { readPackage } from "../../package/package.ts";
import {
  ann,
  attributed,
  comment,
  commented,
  docxOf,
  paragraph,
  table,
} from "../../testing/docx-fixture.ts";
import { annotationNow, annotationsOf } from "./annotations.ts";

test("equal comments are found again in their places when another program has numbered them anew", () => {
  const versionWith = (...texts: string[]) =>
    readPackage(
      docxOf(paragraph(texts.map((text, id) => commented(text, id))), {
        comments: texts.map((text, id) => comment(text, ann(id))).join(""),
      }),
    );
  // The ids are list positions, so the equal comments are 0 and 1 before, and 1 and 2 now. Both
  // versions hold two of them, so each is matched by its rank among its equals.
  const [before, now] = [versionWith("OK?", "OK?"), versionWith("new", "OK?", "OK?")];
  const found = annotationsOf(before).map((each) => annotationNow(before, now, each)?.id);
  expect(found).toEqual(["comment 1", "comment 2"]);
});

test("rows that were inserted beside a merged cell have one card, at their first cell that is shown", () => {
  // A "continue" cell is hidden below the "restart" cell, so its "item" must not become the point.
  const merged = (kind: string) =>
    `<w:tcPr><w:vMerge w:val="${kind}"/></w:tcPr>${paragraph("item")}`;
  const state = readPackage(
    docxOf(
      table(
        [
          [merged("restart"), "charges"],
          [merged("continue"), "2027"],
          [merged("continue"), "2028"],
        ],
        { 1: `<w:ins ${attributed(ann(1))}/>`, 2: `<w:ins ${attributed(ann(2))}/>` },
      ),
    ),
  );
  const points = annotationsOf(state).map(({ point }) =>
    plainTextOf(mustLocate(state, point.key).element),
  );
  expect(points).toEqual(["2027"]);
});
