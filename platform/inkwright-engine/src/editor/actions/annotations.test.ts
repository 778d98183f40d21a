import { expect, test } from "vitest";
import { readPackage } from "../../package/package.ts";
import { ann, comment, commented, docxOf, paragraph } from "../../testing/docx-fixture.ts";
import { annotationNow, annotationsOf } from "./annotations.ts";

test("equal comments are found again in their places when another program has numbered them anew", () => {
  const versionWith = (...texts: string[]) =>
    readPackage(
      docxOf(paragraph(texts.map((text, id) => commented(text, id))), {
        comments: texts.map((text, id) => comment(text, ann(id))).join(""),
      }),
    );
  const [before, now] = [versionWith("OK?", "OK?"), versionWith("new", "OK?", "OK?")];
  const found = annotationsOf(before).map((each) => annotationNow(before, now, each)?.id);
  expect(found).toEqual(["comment 1", "comment 2"]);
});
