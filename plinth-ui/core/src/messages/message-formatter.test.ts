/*
 * Tests the formatter together with the real id table and the real issue reporter. `setUp`
 * collects the reported issues in an array, so that a test can check both the text shown and what
 * the developer is told. The last test uses the reporter alone, to check how long it remembers a
 * key.
 */
import { expect, test } from "vitest";
import { createMessageFormatter, type MessageCatalogues } from "./message-formatter.ts";
import { declareMessages, messageIdsByBareId } from "./message-ids.ts";
import { createIssueReporter, type MessageIssue, noIssuesSeen } from "./message-issues.ts";

/**
 * Has the id `plu.drawer.close`, and so the bare id `close`.
 */
const { close } = declareMessages("drawer", { close: "Close" });

/**
 * Starts with an empty record of seen issues, so that no test silences the reports of another.
 */
function setUp(catalogues: MessageCatalogues, locale: string) {
  const issues: MessageIssue[] = [];
  const report = createIssueReporter(noIssuesSeen(), () => (issue) => issues.push(issue));
  return { issues, format: createMessageFormatter(catalogues, locale, report) };
}

test("every id of the registry ends in the bare id that it is listed under", () => {
  const groups = Object.entries(messageIdsByBareId);
  // Changes whenever a text is added or removed. There are 98 full ids, 17 of which repeat a bare
  // id that is already listed, for example `close` in four components; that leaves 81 groups.
  expect([groups.length, groups.flatMap(([, ids]) => ids).length]).toEqual([81, 98]);
  expect(groups.every(([bare, ids]) => ids.every((id) => id.endsWith(`.${bare}`)))).toBe(true);
  expect(messageIdsByBareId.undo).toEqual(["plu.editor.undo", "plu.freehandCanvas.undo"]);
});

// The columns are the case, the catalogues, the locale, the expected text, and the expected issues
// in order, each as a code and a pattern for its message.
test.each<[string, MessageCatalogues, string, string, [string, RegExp][]]>([
  ["no catalogue at all", {}, "fr", "Close", []],
  ["a translation", { de: { "plu.drawer.close": "Schließen" } }, "de-AT", "Schließen", []],
  ["English without a catalogue", { de: {} }, "en-GB", "Close", []],
  [
    "a locale that is not covered",
    { de: {}, "fr-CA": {} },
    "fr",
    "Close",
    [["no-catalog-for-locale", /`fr` \(catalogs supplied for `de`, `fr-CA`\)/]],
  ],
  [
    "an empty translation",
    { de: { "plu.drawer.close": "" } },
    "de",
    "Close",
    [["missing-message", /key: `plu\.drawer\.close` for locale: `de`/]],
  ],
  [
    "an old id",
    { de: { close: "Zu" } },
    "de",
    "Zu",
    [["deprecated-message-id", /deprecated bare id `close` for locale: `de`/]],
  ],
  [
    "a broken translation",
    { de: { "plu.drawer.close": "{" } },
    "de",
    "Close",
    [["malformed-message", /`plu\.drawer\.close` for locale: `de` could not be formatted/]],
  ],
  [
    "a broken translation under an old id",
    { de: { close: "{" } },
    "de",
    "Close",
    [["malformed-message", /supplied under the deprecated bare id `close`, could not/]],
  ],
])(
  "with %s a text shows and its issue is reported once",
  (_, catalogues, locale, text, expected) => {
    const { issues, format } = setUp(catalogues, locale);
    // Formats twice, so that an issue reported on every call would show up as an extra code below.
    expect([format(close), format(close)]).toEqual([text, text]);
    expect(issues.map(({ code }) => code)).toEqual(expected.map(([code]) => code));
    expected.forEach(([, message], index) => {
      expect(issues[index]?.message).toMatch(message);
    });
  },
);

test("templates are filled in, and a broken default shows as it is", () => {
  const { issues, format } = setUp({}, "en");
  const pages = {
    id: "p",
    defaultMessage: "{n, plural, one {# page} other {# pages}} <of> {total}",
  };
  // 1200 takes the `other` branch, where `#` becomes the number with English grouping, and `<of>`
  // stays plain text instead of being parsed as a tag.
  expect(format(pages, { n: 1200, total: "many" })).toBe("1,200 pages <of> many");
  expect(format({ id: "p", defaultMessage: "{n" })).toBe("{n");
  expect(format("close")).toBe("close");
  // With no catalogues supplied, the missing catalogue itself isn't an issue, so only these two
  // remain.
  expect(issues).toMatchObject([
    { code: "malformed-message", source: "defaultMessage", id: "p", error: expect.any(Error) },
    { code: "missing-message", id: "close" },
  ]);
});

test("an issue is reported again once its key is two generations old", () => {
  const told: string[] = [];
  const report = createIssueReporter(
    noIssuesSeen(),
    () =>
      ({ message }) =>
        told.push(message),
  );
  const reportIssue = (key: string) =>
    report(key, () => ({ code: "missing-message", id: key, locale: "en", message: key }));
  const reportThousand = (prefix: string) => {
    for (let count = 0; count < 1000; count++) reportIssue(`${prefix}${count}`);
  };
  // Fills the newer generation with 1000 keys. Then `b` makes that the older one and starts a new
  // one, and `a0` is still remembered there: 1001 reports.
  reportThousand("a");
  reportIssue("b");
  reportIssue("a0");
  expect(told).toHaveLength(1001);
  // With `b` already in it, the newer generation is full after `c998`. `c999` then pushes out the
  // one with the `a` keys, so `a0` is reported again.
  reportThousand("c");
  reportIssue("a0");
  expect(told.slice(1001)).toEqual([...Array.from({ length: 1000 }, (_, i) => `c${i}`), "a0"]);
});
