/*
 * Renders the inbox in a browser with a fixed set of jobs, then checks what it shows and which
 * callbacks it calls. One helper builds a job from its title, another mounts the list with spies
 * and returns a way to render it again with other jobs, and a third reads the rows of a band as
 * plain text. "Busy" is the selected job in every test. The spies remove nothing, so a deleted row
 * stays until a test passes a new list.
 */
import type { AgentDescriptor, InboxItem } from "@kyr/desktop-protocol/records.ts";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { job } from "../testing/records.ts";
import { accessibilityViolations, renderScreen } from "../testing/render-screen.tsx";
import { Inbox } from "./inbox.tsx";

/**
 * The title doubles as the id, which is why the expected calls below name jobs by title. The extra
 * fields are spread last and win.
 */
const titled = (title: string, lastActivityAt: number, fields: Partial<AgentDescriptor> = {}) =>
  job(title, { title, lastActivityAt, ...fields });

/**
 * Listed out of display order, so the expected rows depend on the sorting. "Gone" has the latest
 * activity, 99, yet belongs last in its band; the twins tie at 5 and must keep their order.
 */
const JOBS = [
  titled("Asks early", 10, { state: "needs-input" }),
  titled("Failed", 30, { state: "error", seen: false }),
  titled("Asks late", 20, { state: "needs-input" }),
  titled("Gone", 99, { status: "disappeared", state: "needs-input", workspaceRoot: "/stick" }),
  titled("Twin one", 5),
  titled("Twin two", 5, { status: "idle-resumable", state: undefined, seen: false }),
  titled("Busy", 1, { state: "working" }),
];

async function showInbox(agents = JOBS, items: InboxItem[] = []) {
  const actions = { onSelect: vi.fn(), onDelete: vi.fn() };
  const inbox = (list: AgentDescriptor[]) => (
    <Inbox agents={list} items={items} selectedId="Busy" {...actions} />
  );
  const { rerender } = await renderScreen(inbox(agents));
  return { ...actions, show: (list: AgentDescriptor[]) => rerender(inbox(list)) };
}

/**
 * Text content runs together without spaces: title, glyph, then the hidden state label, as in
 * "Asks late" + "?" + "needs input".
 */
const rowsOf = (band: string) =>
  page
    .getByRole("region", { name: band })
    .getByRole("listitem")
    .elements()
    .map((row) => row.textContent);

test("jobs are grouped by what they need, each with its state in words", async () => {
  await showInbox();
  // Activity 20 comes before 10, but "Failed" stands last despite its 30, because errors rank
  // behind questions.
  expect(rowsOf("Needs you")).toEqual([
    "Asks late?needs input",
    "Asks early?needs input",
    "Failed!error",
  ]);
  expect(rowsOf("Working")).toEqual(["Busyworking"]);
  expect(rowsOf("Recent")).toEqual([
    "Twin onewaiting for you",
    "Twin tworesumable",
    "Goneno longer available",
  ]);
  expect(page.getByRole("img", { name: "unread" }).elements()).toHaveLength(2);
  await expect.element(page.getByRole("button", { name: /^Gone/ })).toBeDisabled();
  await expect
    .element(page.getByRole("button", { name: /^Busy/ }))
    .toHaveAttribute("aria-current", "true");
  expect(await accessibilityViolations()).toEqual([]);
});

test("who listens is told of the other jobs that have answered, failed or ask something", async () => {
  const jobs = ["Busy", "Answered", "Asks", "Fails", "Goes on"].map((title) =>
    titled(title, 1, { state: "working", seen: false }),
  );
  const { show } = await showInbox(jobs);
  const announced = page.getByRole("status");
  // All five jobs are unread but still working, so there is nothing to announce yet.
  await expect.element(announced).toBeEmptyDOMElement();
  const states = ["idle", "idle", "needs-input", "error", "working"] as const;
  await show(jobs.map((each, index) => ({ ...each, state: states[index]! })));
  // "Busy" turned idle as well, but it is the selected job and is left out. "Goes on" is still
  // working.
  expect([...announced.element().children].map(({ textContent }) => textContent)).toEqual([
    "“Answered”: waiting for you",
    "“Asks”: needs input",
    "“Fails”: error",
  ]);
});

test("a failed job shows the first detail of its items, and one that can't be opened its missing folder", async () => {
  const item = {
    agentId: "Failed",
    kind: "notify",
    title: "",
    createdAt: 0,
    resolved: false,
  } as const;
  // The first item belongs to a job that is not in error, and the second has no detail, so the
  // third supplies the tooltip.
  await showInbox(JOBS, [
    { ...item, id: "0", agentId: "Asks late", detail: "May I?" },
    { ...item, id: "1" },
    { ...item, id: "2", detail: "No credits." },
  ]);
  expect(
    [...document.querySelectorAll("li[title]")].map((row) => row.getAttribute("title")),
  ).toEqual(["No credits.", "Its folder is missing: /stick"]);
});

test("the search narrows by title, and stays when the last job goes", async () => {
  const { show } = await showInbox();
  const search = page.getByRole("searchbox", { name: "Search tasks" });
  // Trimmed and lowercased to "twin", which matches both twins.
  await search.fill(" TWIN ");
  expect(page.getByRole("listitem").elements()).toHaveLength(2);
  // With search text present, an empty list must keep the field on screen. Clearing it then leads
  // to the empty inbox.
  await show([]);
  await expect.element(page.getByText("No tasks match “TWIN”.")).toBeVisible();
  await search.clear();
  await expect.element(page.getByText("No tasks yet.")).toBeVisible();
});

test("a double click deletes once, and the keyboard deletes too", async () => {
  const { onSelect, onDelete } = await showInbox();
  // The delete button ignores the pointer until its row is hovered.
  await page.getByRole("button", { name: /^Failed/ }).hover();
  await page.getByRole("button", { name: "Delete Failed" }).dblClick();
  await page.getByRole("button", { name: /^Busy/ }).click();
  // The click left the focus on the row's button; Tab moves it to the delete button beside it.
  await userEvent.keyboard("{Tab}{Enter}");
  // The second click of the double click has a detail of 2 and is dropped.
  expect(onDelete.mock.calls).toEqual([["Failed"], ["Busy"]]);
  expect(onSelect.mock.calls).toEqual([["Busy"]]);
  // The next enabled row takes the focus even though it stands in another band.
  await expect.element(page.getByRole("button", { name: /^Twin one/ })).toHaveFocus();
});
