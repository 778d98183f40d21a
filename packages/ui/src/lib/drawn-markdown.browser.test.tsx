/*
 * Draws short Markdown texts in a browser and compares what the page then shows with what was
 * written. Most texts hold figures, signs or brackets that plain Markdown would take for syntax,
 * so a lost character means that a text was parsed too eagerly. The other cases cover failed
 * drawing, list numbers, link definitions and table widths.
 */
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { renderScreen } from "../testing/render-screen.tsx";
import { DrawnMarkdown } from "./drawn-markdown.tsx";

/**
 * Shared by both renders, because the component compares its options by identity; the rerender
 * then differs in its text alone.
 */
const options = {
  components: {
    em() {
      throw new Error("can't be drawn");
    },
  },
};

// The second text has no emphasis, so `em` isn't called, and the new text clears the failure that
// the error boundary remembers.
test("a text whose drawing fails is shown as its source, until it changes", async () => {
  const { rerender } = await renderScreen(<DrawnMarkdown text="# One *two*" options={options} />);
  await expect.element(page.getByText("# One *two*")).toBeVisible();
  await rerender(<DrawnMarkdown text="# One two" options={options} />);
  await expect.element(page.getByRole("heading", { name: "One two" })).toBeVisible();
});

test.each([
  ["4. Rent\n\n   Text\n\n7. Deposit", [4, 7]],
  ["1. Rent\n1. Deposit\n1. Notice", [1, 2, 3]],
])("the numbers of the list %j are %j", async (text, numbers) => {
  await renderScreen(<DrawnMarkdown text={text} options={{}} />);
  const items = page.getByRole("listitem").elements() as HTMLLIElement[];
  // An item without a number of its own has the value 0 and counts on from the list's start. In
  // the first case that would give 4 + 1 = 5, so the 7 has to come from the item's own value.
  const shown = items.map((item, index) => item.value || item.closest("ol")!.start + index);
  expect(shown).toEqual(numbers);
});

// Paired asterisks or tildes would otherwise turn what lies between them into emphasis or struck
// text, and vanish themselves.
test.each([
  "Rent is 12*950 = 11,400 and the fee is 3*500 = 1,500.",
  "Take 5~10 mg for 3~4 weeks.",
  "It is 2**10 or 2**12 bytes.",
  "Die Mieter*innen zahlen an die Vermieter*innen.",
])("%j is shown with its signs", async (text) => {
  await renderScreen(<DrawnMarkdown text={text} options={{}} />);
  await expect.element(page.getByRole("paragraph")).toHaveTextContent(text);
});

test.each([
  ["24. Dezember: zu", "31. Dezember: **Ende**", "3. Januar: offen"],
  ["01. Mai: Miete", "01. Juni: Miete"],
  ["10. 5. 2026 platí **Novák**", "12. 5. 2026 platí Novák"],
  ["Miete 900 €", "+ 180 € Heizung", "- 50 € Gutschrift"],
  [">65 years: 5 mg"],
])("the figures and signs that begin lines stay in their text: %j", async (...lines) => {
  await renderScreen(<DrawnMarkdown text={lines.join("\n")} options={{}} />);
  const texts = page
    .getByRole("paragraph")
    .elements()
    .map(({ textContent }) => textContent);
  // Each line must be a paragraph of its own. Only the asterisks go, since bold words within a
  // line are still drawn as bold.
  expect(texts).toEqual(lines.map((line) => line.replaceAll("*", "")));
});

test("thresholds that begin a list's items keep their signs", async () => {
  const text = "- > 65 years: 5 mg\n- >= 80 years: 3 mg";
  await renderScreen(<DrawnMarkdown text={text} options={{}} />);
  const items = page.getByRole("listitem").elements();
  // The bullet isn't part of an item's text, so it is put back before the comparison with the
  // source.
  expect(items.map(({ textContent }) => `- ${textContent}`).join("\n")).toBe(text);
});

test.each([
  "[Tenant] pays from [Date].\n\n- [Tenant]: Smith\n- [Date]: 15/06/2026\n- [Mail]: a@smith.com",
  "[Firm], [Mail], [Web]\n\n[Mail]: jo.smith@a.com\n\n[Firm]: Smith/Jones\n\n[Web]: www.a.com",
  "The notes say:\n\n[^1]: Rent is due on the **first** day.\n\n[^2]: See clause 5.",
])("values of placeholders and notes that nothing refers to are shown: %j", async (text) => {
  await renderScreen(<DrawnMarkdown text={text} options={{}} />);
  const blocks = [
    ...page.getByRole("paragraph").elements(),
    ...page.getByRole("listitem").elements(),
  ];
  const shown = blocks.map(({ textContent }) => textContent);
  // Splits the source at its line breaks and drops the bullets. Paragraphs are gathered before
  // list items, which fits because the one list here comes last.
  expect(shown).toEqual(text.replaceAll("*", "").split(/\n+(?:- )?/));
});

// The link is awaited first, so that the page's text is read after drawing. "]:" occurs in the
// source only where something is defined.
test("the definitions of links and notes stay hidden", async () => {
  const text =
    "See [1] and [notes].[^a]\n\n[1]: lease.pdf#page=2\n[notes]: https://a.com\n[^a]: Yes";
  await renderScreen(<DrawnMarkdown text={text} options={{}} />);
  await expect.element(page.getByRole("link", { name: "notes" })).toBeVisible();
  expect(document.body.textContent).not.toContain("]:");
});

test("the sources in a list are shown, and the references to them are links", async () => {
  await renderScreen(<DrawnMarkdown text={"Monthly [1].\n\n- [1]: lease.pdf"} options={{}} />);
  await expect.element(page.getByRole("link", { name: "1" })).toBeVisible();
  await expect.element(page.getByRole("listitem")).toHaveTextContent("[1]: lease.pdf");
});

// The last filled cell of the "Acme" row is its third, so the table gets three columns: the empty
// fourth cell is dropped, and the shorter rows are filled up.
test("a table has a column for each cell of its longest row", async () => {
  const text = "| Site | Note |\n|---|---|\n| Acme | Terms | [1](a.pdf) | |\n| Bond |";
  await renderScreen(<DrawnMarkdown text={text} options={{}} />);
  const rows = page.getByRole("row").elements() as HTMLTableRowElement[];
  expect(rows.map(({ cells }) => Array.from(cells, ({ textContent }) => textContent))).toEqual([
    ["Site", "Note", ""],
    ["Acme", "Terms", "1"],
    ["Bond", "", ""],
  ]);
});
