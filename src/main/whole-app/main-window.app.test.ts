/*
 * Plays one long session of a person with the built app, with answers that a scripted model gives
 * to exact prompts. The steps build on each other: the first answer cites the lease, the chat then
 * moves into a floating overlay and back, and the last part edits the message that was sent from
 * there. Answers are held at chosen words so that states which pass quickly can be looked at. At
 * most stations the step helper takes a look and checks accessibility.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { pdfViewer } from "../testing/pdf-viewer-frame.ts";
import { sitDown } from "../testing/person.ts";

const LEASE = "Lease agreement.pdf";

const CLAUSES = [
  [
    "1. Premises",
    "The landlord lets the second floor of 14 Harbour Street to the tenant",
    "for use as an office, together with two parking spaces in the yard.",
  ],
  [
    "2. Rent",
    "The rent is 2,400 euros a month and is due on the third working day",
    "of each month. It is reviewed every two years.",
  ],
  ["3. Deposit", "The tenant pays a deposit of three months' rent before moving in."],
  ["4. Repairs", "The landlord maintains the roof, the heating and the lift."],
  ["5. Notice", "Either party may end the lease with six months' written notice."],
];

async function folderWithLease(): Promise<string> {
  const folder = join(temporaryFolder(), "Harbour Street");
  mkdirSync(folder);
  // The index starts anew on each page, so clauses are 110 apart from the top: the first heading
  // is at 100 with its lines at 135, the second at 210 and 245.
  const pageOf = (clauses: string[][]) =>
    clauses.flatMap(([heading = "", ...lines], index) => [
      ...paragraph(100 + index * 110, heading),
      ...paragraph(135 + index * 110, ...lines),
    ]);
  // The first three clauses make page 1 and the other two page 2, which is why the deposit is
  // cited as p.1 below.
  writeFileSync(
    join(folder, LEASE),
    await samplePdf([pageOf(CLAUSES.slice(0, 3)), pageOf(CLAUSES.slice(3))]),
  );
  writeFileSync(
    join(folder, "Viewing notes.md"),
    "# Viewing notes\n\nThe deposit can be paid in two parts, says the agent.\n",
  );
  return folder;
}

test("a person asks, checks a citation, answers in the floating chat, edits a message and stops", async () => {
  const person = await sitDown(await folderWithLease());
  const { button, chat } = person;
  // The soft expectation records a violation and lets the session go on, so one run reports the
  // flaws of all steps. The overlay is a page of its own and has to be passed in to be checked.
  const step = async (name: string, page = person.app.page) => {
    await person.look(name);
    expect.soft(await person.accessibilityViolations(page), name).toEqual([]);
  };
  await person.signIn();
  const model = await person.connectScriptedModel();
  await button(/^Open a folder/).waitFor();
  await step("0-start");

  model.answer(
    "How much is the deposit?",
    'call search_documents {"query":"deposit"}',
    "say The deposit is **three months' rent**, which comes to 7,200 euros. The lease says:",
    "cite tenant pays",
  );
  // The answer stops before this word until goOn is called, so the text on screen ends in "which
  // comes to" while the next lines run.
  const goOn = model.holdBefore("7,200");
  await person.startJob("How much is the deposit?");
  await chat()
    .getByText(/which comes to\s*$/)
    .waitFor();
  // The message field must keep the focus while an answer streams in.
  expect(await person.message().evaluate((field) => field.matches(":focus"))).toBe(true);
  await step("1-streaming");
  goOn();

  // An answer that cites one document opens it.
  await pdfViewer(person);
  // With the tab closed, the click on the citation has to open the document again and not merely
  // scroll it.
  await button(`Close tab "${LEASE}"`).click();
  const citation = person.citation(`${LEASE} · p.1 — supported`);
  await citation.hover();
  const tooltip = person.app.page.getByRole("tooltip");
  await tooltip.getByText("before moving in").last().waitFor();
  await step("2-citation-card");
  await citation.click();
  await person.app.page.getByText("Citation 1 of 1").waitFor();
  await (await pdfViewer(person)).getByText("deposit of three months").waitFor();
  await step("3-cited-place");
  const [card, pane] = [await tooltip.boundingBox(), await chat().boundingBox()];
  // The right edge of the citation's card must lie to the left of the chat pane's right edge.
  expect(card!.x + card!.width).toBeLessThan(pane!.x + pane!.width);

  await button(/^Hide the chat/).click();
  const overlay = await person.overlay();
  await overlay.getByTestId("chat-pill").waitFor();
  // Tab reaches the floating chat before the document under it.
  await button("Current").press("Tab");
  await overlay.locator("[data-testid=chat-pill]:focus").waitFor();
  await person.app.window.keyboard.press("Enter");
  const floating = overlay.getByRole("textbox", { name: "Message" });
  await floating.waitFor();
  await expect.poll(() => floating.evaluate((field) => field.matches(":focus"))).toBe(true);
  await person.app.window.keyboard.type("Draft a letter about it.");
  // The draft is typed but not sent yet. It must outlive both changes of the layout, because the
  // model's answer below is tied to exactly this text.
  await button("Collapse sidebar").click();
  await button("Expand sidebar").click();
  model.answer(
    "Draft a letter about it.",
    'call ask {"question":"Who is the letter for?","options":["The landlord","The agent"]}',
    "say I will address it to the landlord.",
  );
  // Holds back the sentence after the question, so that it arrives only once the chat is minimized
  // and has to be marked as unread.
  const thinking = model.holdBefore("address");
  await floating.press("Enter");
  await overlay.getByRole("button", { name: "The landlord" }).waitFor();
  const slot = person.app.page.getByTestId("chat-overlay-slot");
  const reserved = await slot.boundingBox();
  // The page keeps a slot free and the overlay draws the card over it. The two are laid out
  // separately, so the card's box is polled until it equals the slot's.
  await expect.poll(() => overlay.getByTestId("chat-overlay-card").boundingBox()).toEqual(reserved);
  await step("4-floating-question", overlay);
  await overlay.getByRole("button", { name: "Choose access mode" }).click();
  await overlay.getByRole("menuitemradio", { name: "Full access" }).click();
  const confirm = await overlay.getByRole("button", { name: "Confirm full access" }).boundingBox();
  // The confirmation has to fit into the reserved slot, with its button ending above the slot's
  // lower edge.
  expect(confirm!.y + confirm!.height).toBeLessThan(reserved!.y + reserved!.height);
  await person.look("4-floating-confirmation");
  // Only the place of the dialog is of interest. It is dismissed so that the question under it can
  // be answered.
  await overlay.getByRole("alertdialog").getByRole("button", { name: "Cancel" }).click();
  // While a click waits for a control, the driver scrolls, and a question that moves takes no press.
  const steadyQuestion = overlay.locator('[role="group"]:not([aria-disabled])');
  await steadyQuestion.getByRole("button", { name: "The landlord" }).click();
  await overlay.getByRole("button", { name: "Minimize the chat" }).click();
  await overlay.getByTestId("chat-pill").waitFor();
  thinking();
  await overlay.getByTestId("chat-pill-unread").waitFor();
  await step("5-pill", overlay);

  await button(/^Dock the chat/).click();
  await chat().getByText("Draft a letter about it.").hover();
  await chat().getByRole("button", { name: "Edit" }).last().click();
  await chat().getByRole("textbox", { name: "Edit message" }).fill("When can I give notice?");
  await step("6-editing");
  model.answer(
    "When can I give notice?",
    "say Either party may end the lease with six months' notice.",
  );
  // The function that would let the answer go on is not kept, so the agent is still running when
  // it is stopped below.
  model.holdBefore("six");
  await button("Save").click();
  await chat().getByText("Either party may end the lease with").waitFor();
  // Saving an edited message drops what followed the old one, so the question of that turn has to
  // be gone.
  expect(await chat().getByText("Who is the letter for?").count()).toBe(0);

  await button("Stop the running agent").click();
  await chat().getByText("Stopped", { exact: true }).waitFor();
  await button("Send").waitFor();
  await step("7-stopped");

  await button("Choose access mode").click();
  await person.app.page.getByRole("menu").waitFor();
  await step("8-access-menu");
});
