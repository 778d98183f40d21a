/*
 * Renders `PromptComposer` in a browser and works it with clicks and keys, checking which
 * callbacks run, what is shown and where the focus goes. The `composer` helper supplies inert
 * props, and each test overrides those it is about. Since the callbacks are mocks that feed
 * nothing back, the props stay as they were until a test rerenders. Promises that a test settles
 * itself hold an access change open, so that the state in between can be checked.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { accessibilityViolations, renderScreen } from "../../testing/render-screen.tsx";
import { modelOption } from "../testing/chat-records.ts";
import { button } from "../testing/render-chat.tsx";
import { PromptComposer, type PromptComposerProps } from "./prompt-composer.tsx";

// Menu positions depend on the window, so each test starts from the same size; the narrow
// composer's test then sets its own.
beforeEach(() => page.viewport(800, 700));

/**
 * The padding leaves room above the composer for menus that open upwards. `props` is spread last,
 * so it wins over the defaults.
 */
function composer(props: Partial<PromptComposerProps>) {
  return (
    <div style={{ paddingTop: 400 }}>
      <PromptComposer
        message=""
        inputLabel="Request"
        onMessageChange={() => {}}
        onEnter={() => {}}
        action={{ kind: "submit", label: "Start", disabled: true, onClick() {} }}
        {...props}
      />
    </div>
  );
}

const field = page.getByRole("textbox", { name: "Request" });
/**
 * `textContent` joins nested elements without a space, which is why a card's name and type read as
 * "a.tar.gzGZ" below.
 */
const texts = (role: "listitem" | "option") =>
  page
    .getByRole(role)
    .elements()
    .map(({ textContent }) => textContent);

test("Enter submits, but not with Shift or while a character is being composed", async () => {
  const [onEnter, onMessageChange] = [vi.fn(), vi.fn()];
  await renderScreen(composer({ onEnter, onMessageChange, autoFocus: true }));
  // Dispatched by hand in order to set `isComposing`. The event has to bubble, because React
  // listens at the root.
  field
    .element()
    .dispatchEvent(
      new KeyboardEvent("keydown", { key: "Enter", isComposing: true, bubbles: true }),
    );
  await userEvent.keyboard("{Shift>}{Enter}{/Shift}");
  expect(onEnter).not.toHaveBeenCalled();
  await userEvent.keyboard("{Enter}");
  expect(onEnter).toHaveBeenCalledOnce();
  // The one change is the line break of Shift+Enter; the plain Enter added none.
  expect(onMessageChange.mock.calls).toEqual([["\n"]]);
});

test("more than three selected items are folded, anew each time", async () => {
  const onRemove = vi.fn();
  // Each character becomes one item: "acd" gives a, c and d with the paths /a, /c and /d.
  const withItems = (labels: string) =>
    composer({
      scope: { items: [...labels].map((label) => ({ path: `/${label}`, label })), onRemove },
    });
  const screen = await renderScreen(withItems("abcde"));
  expect(texts("listitem")).toEqual(["5 selected"]);
  await button("5 selected").click();
  await button("Remove b").click();
  expect(onRemove).toHaveBeenLastCalledWith("/b");
  await screen.rerender(withItems("acd"));
  expect(texts("listitem")).toEqual(["a", "c", "d"]);
  await screen.rerender(withItems("acdf"));
  // Having been unfolded at five items does not carry over: after a drop to three, four are folded
  // again.
  expect(texts("listitem")).toEqual(["4 selected"]);
  await button("Clear selection").click();
  // The first call was the removal of b. Clearing then calls `onRemove` once for each remaining
  // item, in order.
  expect(onRemove.mock.calls.slice(1).flat()).toEqual(["/a", "/c", "/d", "/f"]);
});

test("attachments and the working folder can be changed", async () => {
  const [onRemove, onBrowse] = [vi.fn(), vi.fn()];
  await renderScreen(
    composer({
      attachments: { names: ["a.tar.gz", ".env"], adding: false, onRemove },
      workspace: { workspaceRoot: "/home/me/Leases/", browsing: false, busy: false, onBrowse },
    }),
  );
  // ".env" gets no type badge, and "a.tar.gz" is typed by its last part alone.
  expect(texts("listitem")).toEqual(["a.tar.gzGZ", ".env"]);
  await button("Remove .env").click();
  expect(onRemove).toHaveBeenCalledWith(1);
  // A removed card takes its button with it, so the focus goes to the message field.
  await expect.element(field).toHaveFocus();
  const tab = button("Working in /home/me/Leases/. Change folder");
  // The tab shows the last folder's name despite the trailing slash, while its accessible name has
  // the whole path.
  await expect.element(tab.getByText("Leases", { exact: true })).toBeVisible();
  await tab.click();
  expect(onBrowse).toHaveBeenCalledOnce();
  expect(await accessibilityViolations()).toEqual([]);
});

test("the add menu never opens with nothing to choose", async () => {
  const [onChooseDocument, onOpenMcpServers] = [vi.fn(), vi.fn()];
  const screen = await renderScreen(composer({ onChooseDocument, addDocumentDisabled: true }));
  await expect.element(button("Add to task")).toBeDisabled();
  await screen.rerender(
    composer({ onChooseDocument, onOpenMcpServers, addDocumentDisabled: true }),
  );
  await field.click();
  await userEvent.keyboard("{Tab}{Enter}");
  // The focus skips the disabled document item and lands on the first one that can be chosen.
  await expect.element(page.getByRole("menuitem", { name: "Add MCP servers" })).toHaveFocus();
  await userEvent.keyboard("{Enter}");
  expect(onOpenMcpServers).toHaveBeenCalledOnce();
  expect(onChooseDocument).not.toHaveBeenCalled();
});

/**
 * The third argument is the output rate. The gateway's models are deliberately not adjacent, and
 * cover a cheapest, a dear, a free and an invalid rate.
 */
const MODELS = [
  modelOption("veltrane-s", "veltrane-gateway", 0.4),
  modelOption("paid", "openai", 15, { thinkingLevels: ["low", "medium"] }),
  modelOption("dear", "veltrane-gateway", 525),
  modelOption("free", "veltrane-gateway", 0, { thinkingLevels: [] }),
  modelOption("broken", "veltrane-gateway", Number.NaN),
  modelOption("local", "ollama", 0, {
    thinkingLevels: ["minimal", "medium"],
    thinkingControl: "toggle",
  }),
];

test("the model picker prices its models, and carries the effort over where it can", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const onChange = vi.fn();
  await renderScreen(
    composer({ model: { options: MODELS, modelId: "dear", thinkingLevel: "high", onChange } }),
  );
  await button("Model: dear · high. Choose a model.").click();
  // The cheapest gateway rate above 0 is 0.4, so 525 / 0.4 = 1312.5, which two significant digits
  // make 1,300×. A rate of 0 is shown in dollars, since it has no useful multiple.
  await expect
    .poll(() => texts("option"))
    .toEqual([
      "veltrane-s · Fast1×",
      "dear1,300×",
      "free$0.25 / $0",
      "brokenprice unavailable",
      "paid$0.25 / $15",
      "localLocal · unmetered",
    ]);
  // The bad rate is read for the cheapest rate and again for the row, but is reported once per
  // model id. That record lasts as long as the module, so this must be the first test here to open
  // the list with "broken" in it.
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
  expect(await accessibilityViolations()).toEqual([]);
  for (const name of ["paid", "free", "dear"])
    await page.getByRole("option", { name, exact: false }).click();
  await button("low").click();
  await button("high").click();
  // The props stay at "dear" and "high" throughout. "paid" stops at medium, so it gets that;
  // "free" has no levels, so "high" passes through; the effort buttons report "dear", not the row
  // pressed last.
  expect(onChange.mock.calls.map((call) => call.join(" "))).toEqual([
    "paid medium",
    "free high",
    "dear high",
    "dear low",
    "dear high",
  ]);
});

test("the model picker works by keyboard, and Escape closes it without a choice", async () => {
  const onChange = vi.fn();
  // Leaves "paid" and "local", in that order, so ArrowUp from the selected "local" reaches "paid".
  const options = MODELS.filter(({ provider }) => provider !== "veltrane-gateway");
  await renderScreen(
    composer({
      autoFocus: true,
      model: { options, modelId: "local", thinkingLevel: "minimal", onChange },
    }),
  );
  await userEvent.keyboard("{Tab}{Enter}");
  await expect.element(button("Off")).toHaveAttribute("aria-pressed", "true");
  await userEvent.keyboard("{Tab}{Tab}{Enter}{Tab}{ArrowUp}{Enter}{Escape}");
  // The label still says "Off" because the mock does not change the props. Escape returns the
  // focus to the button.
  await expect.element(button("Model: local · Thinking Off. Choose a model.")).toHaveFocus();
  // "On" reports the level "medium". "paid" does not offer the wanted "minimal", so it gets its
  // highest level, also "medium".
  expect(onChange.mock.calls).toEqual([
    ["local", "medium"],
    ["paid", "medium"],
  ]);
});

async function chooseMode(name: RegExp) {
  await button("Choose access mode").click();
  await page.getByRole("menuitemradio", { name }).click();
}

const confirmation = page.getByRole("alertdialog", { name: "Turn on Full Access?" });

test("full access is applied only once it is confirmed, and a failure can be tried again", async () => {
  // `onChange` reads this variable when it is called, so a new promise can be put in place for the
  // second attempt.
  let change = Promise.withResolvers<void>();
  const onChange = vi.fn(() => change.promise);
  await renderScreen(composer({ access: { mode: "sandboxed", applyNextTurn: true, onChange } }));
  // Choosing the mode that is already in use reports nothing, as the check after Escape shows.
  await chooseMode(/^Sandboxed/);
  await chooseMode(/^Full access/);
  await expect.element(button("Cancel")).toHaveFocus();
  await expect.poll(accessibilityViolations).toEqual([]);
  await userEvent.keyboard("{Escape}");
  await expect.element(button("Choose access mode")).toHaveFocus();
  expect(onChange).not.toHaveBeenCalled();

  await chooseMode(/^Full access/);
  await expect.element(button("Cancel")).toHaveFocus();
  // Tab goes from Cancel to the confirm button. The Escape that follows comes while the change is
  // pending, and does not close the dialog.
  await userEvent.keyboard("{Tab}{Enter}{Escape}");
  await expect.element(button("Applying…")).toBeDisabled();
  change.reject(new Error("refused"));
  // Replaced before the second confirmation, so that the retry waits on a promise that is still
  // open.
  change = Promise.withResolvers();
  await expect.element(button("Confirm full access")).toBeEnabled();
  await expect.poll(() => confirmation.element().contains(document.activeElement)).toBe(true);
  await button("Confirm full access").click();
  // Cancel has no effect while the second attempt is pending; the dialog closes once it resolves.
  await button("Cancel").click();
  await expect.element(confirmation).toBeVisible();
  change.resolve();
  await expect.element(button("Choose access mode")).toHaveFocus();
  expect(onChange.mock.calls).toEqual([["full-access"], ["full-access"]]);
});

test.each([0, 288])(
  "a narrow composer at %i px keeps the menu from the pane beside it",
  async (left) => {
    await page.viewport(900, 600);
    await renderScreen(
      <div style={{ position: "fixed", bottom: 0, left: left + 16, width: 248 }}>
        {composer({ onOpenMcpServers: vi.fn(), access: { mode: "sandboxed", onChange: vi.fn() } })}
      </div>,
    );
    await button("Choose access mode").click();
    const menu = await page.getByRole("menu").findElement();
    // The pane is 280 px wide: the 248 px composer with 16 px on either side. With `left` at 288
    // the menu must end by 568.
    await expect.poll(() => menu.getBoundingClientRect().right).toBeLessThanOrEqual(left + 280);
    expect(menu.getBoundingClientRect().left).toBeGreaterThanOrEqual(0);
  },
);

test("going back to the sandbox needs no confirmation", async () => {
  const change = Promise.withResolvers<void>();
  const onChange = vi.fn(() => change.promise);
  const access = { mode: "full-access", applyNextTurn: true, onChange } as const;
  const model = { options: MODELS, modelId: "dear", onChange: vi.fn() };
  await renderScreen(composer({ autoFocus: true, access, model }));
  await userEvent.keyboard("{Tab}{Enter}");
  // The menu opens with the focus on the current mode, so one ArrowUp reaches the sandboxed one.
  await expect.element(page.getByRole("menuitemradio", { name: /^Full/ })).toHaveFocus();
  expect(await accessibilityViolations()).toEqual([]);
  await userEvent.keyboard("{ArrowUp}{Enter}");
  await expect.element(button("Choose access mode")).toBeDisabled();
  // As the window does with a focus that was lost.
  (button(/^Model/).element() as HTMLElement).focus();
  change.resolve();
  // The focus returns to the access button after the change, even though it was on the model
  // button in the meantime.
  await expect.element(button("Choose access mode")).toHaveFocus();
  expect(onChange.mock.calls).toEqual([["sandboxed"]]);
});

test("what is written after a model was chosen goes into the message", async () => {
  const onMessageChange = vi.fn();
  const model = { options: MODELS, modelId: "dear", onChange: vi.fn() };
  await renderScreen(composer({ model, onMessageChange }));
  await button("Model: dear · medium. Choose a model.").click();
  await page.getByRole("option").last().click();
  // A choice alone leaves the picker open, so the letter is typed while the focus is still inside
  // it.
  await expect.element(page.getByRole("dialog")).toBeVisible();
  await userEvent.keyboard("W");
  expect(onMessageChange.mock.calls).toEqual([["W"]]);
  await expect.element(field).toHaveFocus();
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  // Checked again once the dialog is gone, because a closing popover could hand the focus back to
  // its button.
  await expect.element(field).toHaveFocus();
});

test("the first click after a model was chosen counts, and closes the picker", async () => {
  const send = vi.fn();
  const model = { options: MODELS, modelId: "dear", onChange: vi.fn() };
  const action = { kind: "submit", label: "Send", disabled: false, onClick: send } as const;
  await renderScreen(composer({ model, action }));
  // The first round leaves by a click on a control, the second by a click on the bare page.
  // Reopening in between also shows that the picker works again after such a close.
  for (const leave of [() => button("Send").click(), () => userEvent.click(document.body)]) {
    await button("Model: dear · medium. Choose a model.").click();
    await page.getByRole("option").last().click();
    await leave();
    await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  }
  // The one call is from the first round: the click that closed the picker also pressed Send.
  expect(send).toHaveBeenCalledOnce();
});
