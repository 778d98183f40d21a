/*
 * Checks the order in which a request's selection is framed, and the wording of a folder's label.
 */
import { unframeDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";
import { expect, test } from "vitest";
import { folderScopeLabel, scopeDeskRequest } from "./desk-request.ts";

test("a request names its files, then its folders", () => {
  const request = scopeDeskRequest("Compare", ["a.pdf"], ["drafts"]);
  expect(unframeDeskSelection(request)).toEqual({
    text: "Compare",
    selection: ["a.pdf", "drafts/"],
  });
  // With nothing selected, even the outer space and line break are kept.
  expect(scopeDeskRequest(" Compare\n", [], [])).toBe(" Compare\n");
});

// One document takes the singular, but "1+" takes the plural because the count was cut short.
test.each([
  [0, false, "drafts/ · 0 documents"],
  [1, false, "drafts/ · 1 document"],
  [1, true, "drafts/ · 1+ documents"],
])(
  "a folder of %i documents (truncated: %s) is labelled %s",
  (documentCount, countsTruncated, label) => {
    expect(folderScopeLabel({ path: "drafts", documentCount, countsTruncated })).toBe(label);
  },
);
