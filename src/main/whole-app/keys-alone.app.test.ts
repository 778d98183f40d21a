/*
 * Takes the app through one session with document work done by key presses: a question and its
 * cited answer, a form field in a PDF, a comment in a Word file, and a deletion that is undone.
 * Each stage goes on from where the one before left the focus, so their order matters. Locators
 * serve to wait and to check, while `tabTo` moves the focus by Tab alone. The screens are
 * inspected for accessibility on the way.
 */
import { docxOf, paragraph } from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { addForm, alteredLease, unopened } from "@kyr/pagewell-viewer/testing/fixtures.ts";
import type { Frame, Locator } from "playwright-core";
import { expect, test, vi } from "vitest";
import { workOn } from "../testing/document-work.ts";
import { pdfViewer } from "../testing/pdf-viewer-frame.ts";
import { shownFrames } from "../testing/shown-frames.ts";

/** More than there are controls in the window. */
const MOST_TABS = 120;

test("by keys alone a person asks, follows a citation, fills in a form, comments and takes a deletion back", async () => {
  const { person, agent, model, bytesOf } = await workOn({
    "lease.pdf": await alteredLease(addForm),
    "terms.docx": docxOf(paragraph("The notice period is ninety days.")),
  });
  const { window } = person.app;
  const { keyboard } = window;
  const tabTo = async (target: Locator) => {
    // Both must hold: the target's own document has the focus, which may be that of a frame, and
    // the target is the focused element in it.
    const hasKeyboard = () =>
      target.evaluate((element) => document.hasFocus() && element.matches(":focus"));
    // A target that already has the focus costs no Tab. At `tabs` = 120 the assertion fails and
    // names the target, where a trapped focus would otherwise loop for ever.
    for (let tabs = 0; !(await hasKeyboard()); tabs++) {
      expect(tabs, String(target)).toBeLessThan(MOST_TABS);
      await keyboard.press("Tab");
    }
  };
  // Soft, so violations in one stage fail the test without hiding those of later stages.
  const inspect = async (name: string, page?: Frame) =>
    expect.soft(await person.accessibilityViolations(page), name).toEqual([]);

  model.answer(
    "Is the deposit paid back?",
    'call search_documents {"query":"deposit"}',
    "say Yes. The lease says:",
    "cite paid back",
  );
  await tabTo(person.message());
  await keyboard.type("Is the deposit paid back?\n");
  await person
    .chat()
    .getByRole("status")
    .filter({ hasText: "The agent has answered." })
    .waitFor({ state: "attached" });

  const viewer = await pdfViewer(person);
  const density = () => viewer.evaluate(() => devicePixelRatio);
  // Five steps end at a ratio of 2, and Control+0 brings back 1.
  for (let step = 0; step < 5; step++) await keyboard.press("Control+=");
  await expect.poll(density).toBe(2);
  await person.look("zoomed");
  await keyboard.press("Control+0");
  await expect.poll(density).toBe(1);

  await tabTo(person.citation("lease.pdf · p.1 — supported"));
  await keyboard.press("Enter");
  await person.app.page.getByText("Citation 1 of 1").waitFor();
  // Screen readers go on reading where the focus is.
  await viewer
    .locator("span:not([role]):focus", { hasText: /^The deposit is paid back/ })
    .waitFor();

  await tabTo(viewer.getByRole("textbox", { name: "surname" }));
  await keyboard.type("Berg");
  await keyboard.press("Control+s");
  const surname = async () =>
    (await unopened(new Uint8Array(bytesOf("lease.pdf"))).listFields())[0]!.value;
  await expect.poll(surname).toBe("Berg");
  await inspect("form", viewer);

  expect(await agent("open_document", { path: "terms.docx" })).toMatchObject({ ok: true });
  // Frames are listed anew on each try, because the editor's may not be there yet.
  const editor = await vi.waitUntil(
    async () => {
      for (const frame of await shownFrames(window))
        if (await frame.getByText("The notice period").isVisible()) return frame;
      return undefined;
    },
    { timeout: 20_000 },
  );
  await tabTo(editor.getByRole("textbox", { name: "Document" }));
  await keyboard.press("Control+Shift+ArrowRight");
  await keyboard.press("Control+/");
  await editor.getByRole("dialog", { name: "Command palette" }).waitFor();
  await keyboard.type("Add Comment");
  const palette = editor.getByRole("textbox", { name: "Search actions" });
  // The typing focus stays in the search box, so the highlighted action is read from its active
  // descendant. Enter before "Add Comment" comes first could run another action.
  const first = () => palette.evaluate((box) => box.ariaActiveDescendantElement?.textContent);
  await expect.poll(first).toBe("Add Comment");
  await keyboard.press("Enter");
  await editor.getByRole("textbox", { name: "Comment" }).waitFor();
  await inspect("comment form", editor);
  await keyboard.type("Too long\n");
  await editor.getByRole("article", { name: /^Comment by .*: Too long$/ }).waitFor();
  await inspect("comment", editor);

  // Whoever works in the text leaves it with Escape.
  await keyboard.press("Escape");
  await tabTo(person.button(/^Delete /).first());
  await keyboard.press("Enter");
  // The focus must have moved to Undo by itself, because the next Enter goes to whatever has it.
  await person.app.page
    .getByRole("button", { name: "Undo" })
    .and(person.app.page.locator(":focus"))
    .waitFor();
  await inspect("deletion");
  await keyboard.press("Enter");
  await person
    .button(/^Delete /)
    .first()
    .waitFor();
});
