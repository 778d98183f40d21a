/*
 * Runs two stories against the whole app, in which a scripted model writes files into a task's
 * scratch folder. The first follows a linked letter through a restart and then through deletion,
 * where one choice keeps the task and the other removes it once the toast is dismissed. The second
 * writes an unlinked file for a task with a document and for one without, restarts once, and opens
 * both files from the task itself. The scratch path is worked out from what createAgent returns,
 * so the agent has to be created before the model's script is put together.
 */
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import { sitDown } from "../testing/person.ts";
import { SCRIPTED_MODEL } from "../testing/scripted-model-server.ts";

test("a letter for a picked document is found after a restart, and isn't deleted without a question", async () => {
  const invoice = join(temporaryFolder(), "Invoice.md");
  putFile(invoice, "900 euros");
  const person = await sitDown(temporaryFolder());
  await person.signIn();
  await person.connectScriptedModel();
  const { id, workspaceRoot } = await person.app.page.evaluate(
    (request) => kyrIpc.createAgent(request),
    { title: "Invoice", documents: [invoice], model: SCRIPTED_MODEL },
  );
  // With a workspaceRoot of /a/b/c this gives /a/scratch/ followed by the id.
  const scratch = resolve(workspaceRoot, "../../scratch", id);
  const letter = join(scratch, "Cover letter.md");
  // These locators are functions because person.app is read anew on each call, and so they still
  // work after the restart.
  const row = () => person.app.page.getByRole("button", { name: /^Invoice/ });
  const answer = () => person.chat().getByTestId("message-assistant:1");
  const chip = () => answer().getByRole("button", { name: "Open Cover letter.md in Tessary" });
  const tab = () => person.button(/^Close tab ".*Cover letter\.md"$/);
  await person.openJob("Invoice");
  // A Markdown link target ends at a space, so the space in "Cover letter.md" is encoded.
  // Replacing a string changes just the first match, so the folder's path must hold no space of
  // its own.
  await person.ask(
    [
      `call write ${JSON.stringify({ path: letter, content: "Dear Ann" })}`,
      `say It is written: [Cover letter.md](${letter.replace(" ", "%20")})`,
    ].join("\n"),
  );
  await chip().click();
  await tab().waitFor();

  await person.restart();
  await person.openJob("Invoice");
  await chip().click();
  await tab().waitFor();
  await person.app.page.getByText("Dear Ann").first().waitFor();

  // Both choices go through the same question, which has to name the letter before it is answered.
  const remove = async (choice: string) => {
    await row().hover();
    await person.button("Delete Invoice").click();
    const question = person.app.window.getByRole("alertdialog", {
      name: "Delete “Invoice” with its documents?",
    });
    await question.getByText("Cover letter.md").waitFor();
    await question.getByRole("button", { name: choice }).click();
  };
  await remove("Keep the task");
  await row().waitFor();
  await remove("Delete");
  const toast = person.app.page.getByTestId("toast").filter({ hasText: "Deleted" });
  // While the toast is still up the letter must exist on disk. Dismissing it is what lets the
  // folder go.
  expect(existsSync(letter)).toBe(true);
  await toast.getByLabel("Dismiss").click();
  // The folder goes some time after the click, hence the poll. The picked invoice lies outside it
  // and must survive.
  await expect.poll(() => existsSync(scratch)).toBe(false);
  expect(existsSync(invoice)).toBe(true);
});

test("what the agent writes without linking it lies on the task's desk, also after a restart", async () => {
  const invoice = join(temporaryFolder(), "Invoice.md");
  putFile(invoice, "900 euros");
  const person = await sitDown(temporaryFolder());
  await person.signIn();
  await person.connectScriptedModel();
  const card = () => person.app.page.getByRole("checkbox", { name: "Select Letter.md" });
  // The way to the file differs: a card is double-clicked for the task with a document, and a
  // button is pressed for the other.
  const tasks = [
    { request: { title: "Invoice", documents: [invoice] }, open: () => card().dblclick() },
    { request: { title: "Thanks" }, open: () => person.button("Open").click() },
  ];
  for (const { request } of tasks) {
    const { id, workspaceRoot } = await person.app.page.evaluate(
      (options) => kyrIpc.createAgent(options),
      { ...request, model: SCRIPTED_MODEL },
    );
    const path = join(resolve(workspaceRoot, "../../scratch"), id, "Letter.md");
    await person.openJob(request.title);
    const change = JSON.stringify({ path, content: `On ${request.title}` });
    await person.ask(`call write ${change}\nsay It is written.`);
    await person.chat().getByText("It is written.", { exact: true }).waitFor();
  }

  await person.restart();
  for (const { request, open } of tasks) {
    await person.openJob(request.title);
    await open();
    await person.app.page.getByText(`On ${request.title}`, { exact: true }).waitFor();
  }
});
