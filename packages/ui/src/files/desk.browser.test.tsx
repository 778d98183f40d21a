/*
 * Runs the desk in a real browser, with real pointer, keyboard, focus and layout, and checks what
 * the person sees and which callbacks the host receives. Most tests go through showDesk, which
 * renders the desk inside a small stateful host and returns spies and a way to change the props.
 * The helpers card, button, selected and hit then read the result from the page. The last tests
 * cover the desk chip and the display of the preparation, which need no desk.
 */
import type { DeskListing } from "@kyr/desktop-protocol/results.ts";
import { useState } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { conversationCitations } from "../chat/markdown/conversation-citations.ts";
import { NOTHING_SELECTED, selectionProps } from "../lib/request-scope.ts";
import { deskFile, listingOf } from "../testing/desk-records.ts";
import { message } from "../testing/records.ts";
import { accessibilityViolations, renderScreen } from "../testing/render-screen.tsx";
import { DeskChip } from "../viewer/desk-chip.tsx";
import { Desk, type DeskProps } from "./desk.tsx";
import { PreparationRing, PreparationSummary } from "./preparation.tsx";

/**
 * A stack and four loose files. The tests rely on this order, since a range runs through the items
 * as they are laid out.
 */
const LISTING = listingOf("old/", "a.pdf", "b.pdf", "c.pdf", "d.pdf");
/**
 * Gives two citations of a.pdf: "Notice" with a page and a clause, and "Lease" with neither, so
 * both forms of the citation's text get checked.
 */
const CITATIONS = conversationCitations([
  message("m", "assistant", "[Notice](a.pdf#page=3&block=clause-5)\n\n[“Lease”](a.pdf)"),
]);

/**
 * The default source, so a test that doesn't care about images gets cards without them.
 */
const noThumbnail = () => Promise.reject(new Error("none"));

/**
 * The desk keeps no selection itself, so this host does. The test's props are spread after the
 * selection's and can override them; passing onToggleSelect as undefined makes the desk
 * unselectable. The key handler on the wrapper hears just those keys that the desk lets bubble.
 */
function Host(props: DeskProps & { onOuterKey: (key: string) => void }) {
  const [scope, setScope] = useState(NOTHING_SELECTED);
  return (
    <div
      role="none"
      className="flex h-170 flex-col p-4"
      onKeyDown={({ key }) => props.onOuterKey(key)}
    >
      <Desk {...selectionProps(scope, setScope)} {...props} />
    </div>
  );
}

/**
 * The third argument is the directory; the empty string is the root, the only place where the desk
 * states a count for the whole task.
 */
async function showDesk(
  props: Partial<DeskProps> = {},
  listing: DeskListing = LISTING,
  directory = "",
) {
  const spies = { onOpenFile: vi.fn(), onOuterKey: vi.fn(), onCitationOpen: vi.fn() };
  const moves = { onDirectoryChange: vi.fn(), onFilterChange: vi.fn() };
  const place = { root: "/work", directory, filter: "", summary: listing.summary, ...moves };
  // Builds the place anew with another count of reveals, which is how a host tells a folded desk
  // to show itself.
  const navigation = (reveals: number) => ({ ...place, reveals });
  // Later spreads win: the listing and spies first, then the test's props, then those of a change.
  const desk = (changed: Partial<DeskProps>) => (
    <Host
      {...listing}
      {...spies}
      navigation={navigation(0)}
      thumbnail={noThumbnail}
      {...props}
      {...changed}
    />
  );
  const { rerender } = await renderScreen(desk({}));
  // Changes don't add up. Each call starts again from the props given to showDesk, so a test has
  // to repeat workingKind and answerKey in every call that still needs them.
  const change = (changed: Partial<DeskProps>) => rerender(desk(changed));
  return { ...spies, ...moves, change, navigation };
}

const card = (name: string) => page.getByRole("checkbox", { name: `Select ${name}` });
/**
 * The match is exact because names overlap: "Open" would otherwise also find "Open old.pdf".
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });

/**
 * Reads the items in document order and strips the kind and the extension, so "file:a.pdf" becomes
 * "a" and "folder:old" becomes "old". A file shown twice is listed twice.
 */
const keysOf = (selector: string) =>
  [...document.querySelectorAll<HTMLElement>(`[data-desk-item]${selector}`)]
    .map(({ dataset }) => dataset.deskItem!.replace(/^\w+:|\.pdf$/g, ""))
    .join(" ");
const selected = () => keysOf("[aria-checked=true]");
const hit = () => keysOf(":has([data-look=hit])");

// Restores the size that the first test changes, since the layout depends on the height of the
// window.
beforeEach(() => page.viewport(900, 700));

// Sixty files overflow the table at a height of 700, so it scrolls. At 500 the low-window styles
// let it grow instead, and the scrolling is left to the pane around it.
test("in a low window the files have no scroll bar of their own within the pane's", async () => {
  await showDesk({}, listingOf(...Array.from({ length: 60 }, (_, n) => `${n}.pdf`)));
  const scrollers = () =>
    [...document.querySelectorAll("*")].filter(
      (element) =>
        getComputedStyle(element).overflowY === "auto" &&
        element.scrollHeight > element.clientHeight,
    ).length;
  expect(scrollers()).toBe(1);
  await page.viewport(900, 500);
  expect(scrollers()).toBe(0);
});

test("a range reaches from the anchor in either direction, shows ahead, and only adds", async () => {
  await showDesk();
  // With no anchor yet, a Shift click selects just its own card.
  await card("a.pdf").click({ modifiers: ["Shift"] });
  await card("c.pdf").click();
  expect(selected()).toBe("a c");
  await userEvent.keyboard("{Shift>}");
  await card("folder old").hover();
  // The range from c back to the folder covers all four items, but a is already selected and keeps
  // that look, so just the folder and b show as hit.
  await expect.poll(hit).toBe("old b");
  await card("folder old").click();
  await userEvent.keyboard("{/Shift}");
  // Had the range toggled its items, a would have dropped out here.
  expect(selected()).toBe("old a b c");
  await expect.element(page.getByText("4 selected")).toBeVisible();
  expect(await accessibilityViolations()).toEqual([]);
});

// The file is opened three times: by the double click, by Enter on the focused card and by the
// selection bar's button once Space has selected it.
test("a double click and Enter open without selecting; Space selects", async () => {
  const { onOpenFile, onDirectoryChange } = await showDesk();
  await card("folder old").dblClick();
  await card("b.pdf").dblClick();
  await userEvent.keyboard("{Enter}");
  expect(selected()).toBe("");
  await userEvent.keyboard(" ");
  expect(selected()).toBe("b");
  await button("Open").click();
  expect(onDirectoryChange.mock.calls).toEqual([["old"]]);
  expect(onOpenFile.mock.calls).toEqual(Array(3).fill([deskFile("b.pdf")]));
});

test("a double click on a folder opens no file that comes up in its place", async () => {
  const desk = await showDesk({ onToggleSelect: undefined });
  // The listing changes on the first click, so the second click of the pair lands where old.pdf
  // now lies. It must not count as a click on that file.
  desk.onDirectoryChange.mockImplementation(() => desk.change(listingOf("old.pdf", "b.pdf")));
  await button("Open folder old").dblClick();
  await expect.element(button("Open old.pdf")).toBeVisible();
  expect(desk.onOpenFile).not.toHaveBeenCalled();
  await button("Open old.pdf").click();
  expect(desk.onOpenFile.mock.calls).toEqual([[deskFile("old.pdf")]]);
});

// With nothing to open, the second click of a double click must not undo the first one's
// selection. Enter then toggles like Space, and so deselects.
test("a card that can't open keeps its first click, and Enter selects", async () => {
  await showDesk({ onOpenFile: undefined });
  await card("a.pdf").dblClick();
  expect(selected()).toBe("a");
  await userEvent.keyboard("{Enter}");
  expect(selected()).toBe("");
});

test("Escape clears a selection and its anchor, and passes on without one", async () => {
  const { onOuterKey } = await showDesk();
  await card("a.pdf").click();
  await userEvent.keyboard("{Escape}");
  // The desk consumes the first Escape because it had a selection to clear; the outer handler
  // hears nothing until the second.
  expect([selected(), onOuterKey.mock.calls]).toEqual(["", []]);
  await userEvent.keyboard("{Escape}");
  expect(onOuterKey.mock.calls).toEqual([["Escape"]]);
  // Were c.pdf still tied to the old anchor at a.pdf, this Shift click would select a, b and c.
  await card("c.pdf").click({ modifiers: ["Shift"] });
  expect(selected()).toBe("c");
});

test("a marquee adds what it crosses, and its release is no click", async () => {
  await showDesk();
  await card("b.pdf").click();
  // The marquee crosses a, b and c. As b was selected before and stays so, it adds and doesn't
  // toggle.
  await userEvent.dragAndDrop(card("a.pdf"), card("c.pdf"));
  expect(selected()).toBe("a b c");

  const from = { x: 40, y: 60 };
  // Drags inside a single card, to find the distance at which a press stops being a click.
  const dragWithinD = (pixels: number) =>
    userEvent.dragAndDrop(card("d.pdf"), card("d.pdf"), {
      sourcePosition: from,
      targetPosition: { ...from, x: from.x + pixels },
    });
  // Both drags are marquees that add d. If their releases also counted as clicks, d would be
  // toggled off again.
  await dragWithinD(5);
  await dragWithinD(6);
  expect(selected()).toBe("a b c d");
  // Four pixels still make a click, which toggles d off, so the limit lies above 4 and at 5 at
  // most.
  await dragWithinD(4);
  expect(selected()).toBe("a b c");

  // A drag that begins in the filter box belongs to its text and starts no marquee, so d stays
  // unselected.
  await userEvent.dragAndDrop(page.getByRole("searchbox"), card("d.pdf"));
  expect(selected()).toBe("a b c");
});

test("a right click opens the card's menu, whose Select also sets the anchor", async () => {
  const onRemoveFile = vi.fn();
  await showDesk({ onRemoveFile });
  await card("b.pdf").click({ button: "right" });
  await expect
    .poll(() =>
      page
        .getByRole("menuitem")
        .elements()
        .map((item) => item.textContent),
    )
    .toEqual(["Open", "Select", "Remove from desk"]);
  await page.getByRole("menuitem", { name: "Select" }).click();
  // The range runs from b to d, which shows that Select in the menu set the anchor just as a click
  // would.
  await card("d.pdf").click({ modifiers: ["Shift"] });
  expect(selected()).toBe("b c d");
  await button("More actions for c.pdf").click();
  await page.getByRole("menuitem", { name: "Remove from desk" }).click();
  expect(onRemoveFile.mock.calls).toEqual([[deskFile("c.pdf")]]);
});

// The file a.pdf has a list of citations and gets a button, while b.pdf has just a count and gets
// a plain chip with a title.
test("the cited badge lists a file's citations and selects nothing", async () => {
  const { onCitationOpen } = await showDesk({
    citationsOf: ({ name }) => (name === "a.pdf" ? CITATIONS : []),
    stateOf: ({ name }) => (name === "b.pdf" ? { cited: 1, isNew: true } : {}),
    folderCitedCount: () => 2,
  });
  await expect.element(page.getByTitle("Cited 1 time in this conversation")).toBeVisible();
  await expect.element(card("folder old")).toHaveTextContent("old/2 · 2 cited");
  await button("Cited 2").click();
  const dialog = page.getByRole("dialog", { name: "Cited in this conversation" });
  await expect
    .element(dialog)
    .toHaveTextContent(
      "CITED IN THIS CONVERSATION“Notice”Reply 1 · page 3, clause 5“Lease”Reply 1",
    );
  await dialog.getByRole("button", { name: /Lease/ }).click();
  await expect.element(dialog).not.toBeInTheDocument();
  // The badge lies on the card, so the empty selection shows that its clicks didn't reach the card
  // beneath.
  expect([onCitationOpen.mock.calls, selected()]).toEqual([[[CITATIONS[1]]], ""]);
});

test("the working row shows the last five, once each, and says when a hidden one is read", async () => {
  // Seven files against a row of five, so 1 and 2 are hidden. The file a.pdf is also in the
  // listing, yet appears in the row alone.
  const workingFiles = ["1", "2", "3", "4", "5", "6", "a"].map((name) => deskFile(`${name}.pdf`));
  await showDesk({ workingFiles, stateOf: ({ name }) => ({ reading: name === "1.pdf" }) });
  expect(keysOf("")).toBe("3 4 5 6 a old b c d");
  // "Reading" belongs to the button's name because the hidden 1.pdf is being read.
  await button("+2 more Reading").click();
  expect(keysOf("")).toBe("1 2 3 4 5 6 a old b c d");
  await expect.element(button("Show fewer")).toHaveAttribute("aria-expanded", "true");
});

test("each finished answer folds the rest of the desk away, and keeps the focus on it", async () => {
  const { change, navigation } = await showDesk({
    workingFiles: [deskFile("a.pdf")],
    answerKey: "1",
  });
  // Puts the focus on a card that folding will remove, which sets up the check that the focus
  // moves to the browse button.
  await card("b.pdf").click();
  await change({ workingKind: "answered" });
  expect(keysOf("")).toBe("a");
  await expect.element(page.getByText("USED IN THIS TASK · 1 of 6 files")).toBeVisible();
  await expect.element(page.getByText("1 selected")).toBeVisible();
  await expect.element(button("Browse all 6 files")).toHaveFocus();
  await userEvent.keyboard("{Enter}");
  expect(keysOf("")).toBe("a old b c d");
  // The desk was opened under answer 1. That choice doesn't carry over to answer 2, so it folds
  // again.
  await change({ workingKind: "answered", answerKey: "2" });
  expect(keysOf("")).toBe("a");
  // A citation of a folder shows it.
  await change({ workingKind: "answered", answerKey: "2", navigation: navigation(1) });
  expect(keysOf("")).toBe("a old b c d");
  // Also after the person has folded the desk under the answer before.
  await button("Browse all 6 files").click();
  // This click folds the desk although a reveal has happened, because the click records the count
  // of reveals at that moment, here 1.
  expect(keysOf("")).toBe("a");
  // The choice to fold belonged to answer 2. For answer 3 the count starts from 0 again, and the
  // reveal, at 1, is above it.
  await change({ workingKind: "answered", answerKey: "3", navigation: navigation(1) });
  expect(keysOf("")).toBe("a old b c d");
});

// The remark about folders appears just when there are folders that the filter didn't look into.
test.each([
  [0, "Nothing here matches the filter."],
  [1, "Nothing here matches the filter. It doesn't look into folders."],
])("with %d folders, a filter that nothing matches says %s", async (folderCount, text) => {
  const summary = { documentCount: 1, folderCount, countsTruncated: false };
  const navigation = { root: "/work", directory: "", onDirectoryChange() {}, onFilterChange() {} };
  await showDesk({ navigation: { ...navigation, summary, filter: "zzz" } }, listingOf());
  await expect.element(page.getByText(text, { exact: true })).toBeVisible();
});

test("a filter finds a file that the task has used, which also stays in the row above", async () => {
  const workingFiles = Array.from("123456", (name) => deskFile(`${name}.pdf`));
  const place = { root: "/work", directory: "", onDirectoryChange() {}, onFilterChange() {} };
  const filtered = { ...place, filter: "pdf" };
  await showDesk({ workingFiles, navigation: filtered }, listingOf("1.pdf", "6.pdf", "a.pdf"));
  // The row hides 1 and shows 2 to 6; the table then lists all its matches, 6 among them, so 6 is
  // on the page twice.
  expect(keysOf("")).toBe("2 3 4 5 6 1 6 a");
  await card("5.pdf").click();
  await card("1.pdf").click({ modifiers: ["Shift"] });
  // For a range, 6 counts at its place on the table, after 1. The items run 2 3 4 5 1 6 a, so 5 to
  // 1 takes in nothing else.
  expect(selected()).toBe("5 1");
});

// Three used files against two in the folder would read "3 of 2 files", so the total is left out.
test("the heading never counts more used files than the folder has", async () => {
  const workingFiles = ["a.pdf", "notes.md", "gone.pdf"].map((name) => deskFile(name));
  await showDesk({ workingFiles, workingKind: "answered" }, listingOf("a.pdf", "b.pdf"));
  await expect.element(page.getByText("USED IN THIS TASK · 3", { exact: true })).toBeVisible();
});

test("a name that needs two lines keeps its extension in one piece", async () => {
  await showDesk({}, listingOf("Memorandum.docx"));
  const name = page.getByTitle("Memorandum.docx").element() as HTMLElement;
  // The name has 15 characters. One character of padding leaves room for 14, which forces a break
  // somewhere.
  name.style.cssText = "width: 15ch; font-family: monospace; padding: 0 1ch 0 0";
  const extension = new Range();
  // The last child is the text after the break opportunity, ".docx". A range over "docx" has one
  // rectangle if it lies on one line and two if it was split.
  const text = name.lastChild as Text;
  extension.setStart(text, text.length - "docx".length);
  extension.setEnd(text, text.length);
  expect(extension.getClientRects()).toHaveLength(1);
});

test("the crumbs and Back lead up, and Back hands its focus to the root", async () => {
  // A truncated count is a lower bound and is shown as "1+".
  const summary = { documentCount: 1, folderCount: 0, countsTruncated: true };
  const { onDirectoryChange } = await showDesk(
    {},
    { ...LISTING, summary, truncated: true },
    "2024",
  );
  await expect
    .element(page.getByTitle("/work/2024"))
    .toHaveTextContent("work / 2024 · 1+ documents in 0 folders");
  await expect
    .element(page.getByText("Not everything in this folder is on the desk."))
    .toBeVisible();
  await button("2024").click();
  await button("Back to work").click();
  expect(onDirectoryChange.mock.calls).toEqual([["2024"], [""]]);
  // At the root there is no Back button any more, so the focus has to go somewhere that remains.
  await expect.element(button("work")).toHaveFocus();
});

test("a folder's only document is one large card, until a missing one is cited too", async () => {
  const props = { oneFileCard: true, citationsOf: () => CITATIONS };
  const { change, onCitationOpen } = await showDesk(props, listingOf("a.pdf"));
  await page
    .getByRole("region", { name: "Cited in this conversation" })
    .getByText("“Notice”")
    .click();
  // The large card is no desk item, hence the empty list of keys.
  expect([keysOf(""), onCitationOpen.mock.calls]).toEqual(["", [[CITATIONS[0]]]]);
  // The missing file has another path, so the folder's document is no longer the only one and the
  // desk comes back.
  await change({ workingFiles: [{ ...deskFile("gone.pdf"), missing: true }] });
  expect(keysOf("")).toBe("gone a");
  await expect.element(page.getByText("Unavailable")).toBeVisible();
});

test("thumbnails are asked for a few at a time, and only for cards in view", async () => {
  const names = Array.from({ length: 120 }, (_, n) => `${n}.pdf`);
  const pending = new Map<string, () => void>();
  const asked: string[] = [];
  // Each request stays open until the test draws it, so the number of requests in flight can be
  // seen in pending.
  const thumbnail = (path: string) =>
    new Promise<string>((resolve) => {
      asked.push(path);
      // Deleting first frees the place, and a second call for the same path does nothing.
      pending.set(path, () => pending.delete(path) && resolve(`data:,${path}`));
    });
  const drawUntilShown = (name: string) =>
    expect
      .poll(() => {
        expect(pending.size).toBeLessThanOrEqual(4);
        // Goes through a copy, because drawing deletes from the map and lets waiting cards ask.
        // The limit is checked on every poll before anything is drawn.
        for (const draw of [...pending.values()]) draw();
        return card(name).last().element().querySelector("img")?.src;
      })
      .toBe(`data:,/work/${name}`);
  const workingFiles = [{ ...deskFile("gone.pdf"), missing: true as const }];
  await showDesk({ thumbnail, workingFiles }, listingOf(...names));

  await expect.poll(() => pending.size).toBe(4);
  const last = card("119.pdf").element();
  last.scrollIntoView();
  // The cards learn of the scroll in the same task as this observer, in no fixed order.
  await new Promise((resolve) => new IntersectionObserver(resolve).observe(last));
  await new Promise(requestAnimationFrame);
  // Draws in rounds, since the last card may have to wait for the four requests made before the
  // scroll.
  await drawUntilShown("119.pdf");
  // The cards that still waited at the top have given up their places, and the middle was skipped.
  const askedAfterScroll = asked.slice(4).map((path) => Number(/\d+/.exec(path)));
  expect(Math.min(...askedAfterScroll)).toBeGreaterThan(80);
  expect(asked).not.toContain("/work/gone.pdf");
});

test("a stack repeats the thumbnails that could be drawn", async () => {
  // One of the folder's thumbnails fails. The stack still has three sheets, and all three show the
  // image that did load.
  const thumbnail = async (path: string) => (path.endsWith("1.pdf") ? noThumbnail() : "data:,2");
  await showDesk({ thumbnail }, listingOf("old/"));
  await expect
    .poll(() => [...document.images].map(({ src }) => src))
    .toEqual(Array(3).fill("data:,2"));
});

// The second click must not select the desk again.
test("a double click on the chip leads to the desk as one click does", async () => {
  const onSelect = vi.fn();
  await renderScreen(<DeskChip active={false} onSelect={onSelect} />);
  await page.getByRole("button", { name: "Desk" }).dblClick();
  expect(onSelect).toHaveBeenCalledOnce();
});

test("the preparation ring hangs on the corner of the chip that leads back to the desk", async () => {
  const report = { entries: [], queued: 1, preparing: 0, ready: 0, failed: 0 };
  await renderScreen(
    <DeskChip active={false} onSelect={() => {}} badge={<PreparationRing report={report} />} />,
  );
  const chip = page.getByRole("button", { name: "Desk" }).element().getBoundingClientRect();
  const ring = page.getByRole("status").element().getBoundingClientRect();
  // The ring sticks out by four pixels to the right of the chip and by four above it.
  expect([ring.right - chip.right, ring.top - chip.top]).toEqual([4, -4]);
});

// The four numbers are queued, preparing, ready and failed. For 2, 1, 3, 0 the total is 6: the
// line counts the one in work and says 4 of 6, the bar counts finished ones, 3 of 6 or 50%, and
// the ring names the 3 still to come. A failure counts as finished: 0, 1, 1, 1 gives 2 of 3, or
// 67%.
test.each([
  [[2, 1, 3, 0], "Preparing local text · 4 of 6 documents…", "50%", "3 documents"],
  [[0, 1, 1, 1], "Preparing local text · 3 of 3 documents…", "67%", "1 document"],
  [
    [0, 0, 5, 1],
    "Local text could not be prepared for 1 documentThe agent can't search it: 1.pdf (it is damaged)",
    undefined,
    undefined,
  ],
  [
    [0, 0, 0, 5],
    "Local text could not be prepared for 5 documentsThe agent can't search them: 1.pdf (it is damaged), 2.pdf (it is damaged), 3.pdf (it is damaged), 2 more",
    undefined,
    undefined,
  ],
  [[0, 0, 5, 0], "", undefined, undefined],
] as const)("the preparation %j", async ([queued, preparing, ready, failed], line, bar, ring) => {
  // Just the failed documents get entries, as the summary names those; with five it names three
  // and counts the other two.
  const entries = Array.from({ length: failed }, (_, index) => ({
    ...{ path: `${index + 1}.pdf`, status: "failed" as const, error: "it is damaged" },
  }));
  const report = { entries, queued, preparing, ready, failed };
  const { container } = await renderScreen(
    <>
      <PreparationSummary report={report} />
      <PreparationRing report={report} />
    </>,
  );
  // The ring adds no text of its own, so the container's text is the summary's line alone.
  expect(container.textContent).toBe(line);
  expect(container.querySelector<HTMLElement>("[role=status] [style]")?.style.width).toBe(bar);
  expect(container.querySelector("[title]")?.getAttribute("title")).toBe(
    ring && `Preparing local text for ${ring} · no credits used`,
  );
});
