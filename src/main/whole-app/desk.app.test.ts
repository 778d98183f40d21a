import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  claudeCode,
  codex,
  otherAssistants,
} from "@kyr/harness-program/testing/other-assistants.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { pdfViewer } from "../testing/pdf-viewer-frame.ts";
import type { Person } from "../testing/person.ts";
import type { AppEnvironment } from "../testing/running-app.ts";
import { sitDownSignedIn } from "../testing/shared-person.ts";

const DOCUMENTS = {
  "Lease.pdf": "The rent of the flat is 900 euros a month.",
  "Offer.pdf": "The rent of the office is 4000 euros a month.",
  "Parking.pdf": "The rent of the garage is 60 euros a month.",
  "2023/Old lease.pdf": "The rent was 850 euros a month.",
};

/** A signed-in person whose dialogs choose a folder of contracts. */
async function sitDownAtDesk(env?: AppEnvironment) {
  const folder = join(temporaryFolder(), "Contracts");
  for (const [name, text] of Object.entries(DOCUMENTS)) {
    putFile(join(folder, name), await samplePdf([paragraph(120, text)]));
  }
  const person = await sitDownSignedIn(folder, env);
  const { page } = person.app;
  return {
    person,
    folder,
    page,
    card: (name: string) => page.getByRole("checkbox", { name: `Select ${name}` }),
    row: (title: string) => page.getByRole("button", { name: new RegExp(`^${title}`) }),
    location: () => page.getByTestId("job-location").textContent(),
    jobs: () => page.evaluate(() => kyrIpc.listAgents()),
  };
}

/** Drags files from the system over an element, and drops them there. */
async function dropFiles({ app }: Person, target: Locator, ...files: string[]): Promise<void> {
  const { x, y, width, height } = (await target.boundingBox())!;
  const drag = {
    x: x + width / 2,
    y: y + height / 2,
    data: { items: [], files, dragOperationsMask: 1 },
  };
  const devTools = await app.window.context().newCDPSession(app.window);
  // The browser routes a drag by the last frame that it has drawn.
  await expect
    .poll(async () => {
      await devTools.send("Input.dispatchDragEvent", { type: "dragEnter", ...drag });
      await devTools.send("Input.dispatchDragEvent", { type: "dragOver", ...drag });
      return app.page.evaluate(() => document.querySelector(".border-primary") !== null);
    })
    .toBe(true);
  await devTools.send("Input.dispatchDragEvent", { type: "drop", ...drag });
  await devTools.detach();
}

test("a selection scopes the requests of a folder's job, which can be deleted and restored", async () => {
  const { person, folder, page, card, row, location, jobs } = await sitDownAtDesk();
  const { button, message, citation } = person;
  const { mouse } = person.app.window;
  expect(await person.accessibilityViolations()).toEqual([]);
  await button("Open a folder").click();
  await card("Lease.pdf").locator("img").waitFor();
  await card("folder 2023").locator("img").first().waitFor();

  const from = (await card("Offer.pdf").boundingBox())!;
  const to = (await card("Parking.pdf").boundingBox())!;
  await mouse.move(from.x - 8, from.y - 8);
  await mouse.down();
  await mouse.move(to.x + 20, to.y + 20, { steps: 4 });
  await mouse.up();
  await page.getByRole("toolbar", { name: "Selection" }).getByText("2 selected").waitFor();
  await message().fill("What is the rent?");
  await button("Start").click();
  await citation("Offer.pdf").waitFor();
  await citation("Parking.pdf").waitFor();
  expect([await location(), await citation("Lease.pdf").count()]).toEqual(["Contracts", 0]);

  const used = page.getByRole("region", { name: "Used in this task" });
  await used.getByRole("button", { name: "Cited 1" }).first().waitFor();
  await button("Browse all 4 files").click();
  writeFileSync(join(folder, "Notes.md"), "");
  await page.getByText("New", { exact: true }).waitFor();
  await card("Lease.pdf").press("Space");
  await person.ask("What is the rent?");
  await citation("Lease.pdf").waitFor();
  const chat = await page.evaluate((id) => kyrIpc.getChat(id), (await jobs())[0]!.id);
  expect(chat.flatMap(({ selection }) => (selection ? [selection] : []))).toEqual([
    ["Offer.pdf", "Parking.pdf"],
    ["Lease.pdf"],
  ]);

  const deleteJob = async () => {
    await row("What is the rent").hover();
    await button("Delete What is the rent?").click();
    await page.getByText("No tasks yet.").waitFor();
  };
  await deleteJob();
  await button("Undo").click();
  await person.openJob("What is the rent");
  await citation("Lease.pdf").waitFor();
  await deleteJob();
  await page.getByTestId("toast").filter({ hasText: "Deleted" }).getByLabel("Dismiss").click();
  await expect.poll(jobs).toEqual([]);
});

test("a previewed document goes into its job without a reload; a vanished folder is given up", async () => {
  const { person, folder, page, card } = await sitDownAtDesk();
  const { button, message } = person;
  await button("Open a folder").click();
  await card("folder 2023").dblclick();
  await card("Old lease.pdf").dblclick();
  const preview = await pdfViewer(person);
  await preview.getByText(DOCUMENTS["2023/Old lease.pdf"]).waitFor();
  await page.getByText("Read-only", { exact: true }).waitFor();

  const view = await preview.parentFrame()!.frameElement();
  async function expectViewToYieldToDialog() {
    await button(/Choose access mode/).click();
    await page.getByText("Full access", { exact: true }).click();
    await view.waitForElementState("hidden");
    await button("Cancel").click();
    await view.waitForElementState("visible");
  }
  await expectViewToYieldToDialog();

  await message().fill("Hello");
  await button("Start").click();
  await page.getByRole("tab", { name: "Old lease.pdf" }).waitFor();
  // The tools are what the same viewer gains when the job has taken it over.
  await preview.getByRole("button", { name: /^Highlight/ }).waitFor();
  expect((await pdfViewer(person)) === preview).toBe(true);
  await button("Send").waitFor();
  await expectViewToYieldToDialog();

  await button("New task").first().click();
  await button(/^Open desk Contracts/)
    .getByText("4 files · today")
    .waitFor();
  rmSync(folder, { recursive: true });
  await button(/^Open desk Contracts/).click();
  await page.getByRole("status").filter({ hasText: folder }).waitFor();
  await page.getByText("Drop files here").waitFor();
});

test("a job starts on dropped files, on the sample, and on nothing", async () => {
  const { person, folder, page, card, location, jobs } = await sitDownAtDesk();
  const { button, message, citation } = person;
  const target = page.getByText("Drop files here");
  await dropFiles(person, target, folder);
  await page.getByText("Contracts is a folder — choose it as the workspace").waitFor();
  await dropFiles(person, target, join(folder, "Lease.pdf"), join(folder, "2023/Old lease.pdf"));
  await card("Old lease.pdf").locator("img").waitFor();
  await message().fill("What is the rent of the flat?");
  await message().press("Enter");
  await citation("Lease.pdf").first().waitFor();
  expect(await location()).toBe("Added files");

  await button("New task").first().click();
  await button("Try it with a sample agreement").click();
  await page.getByRole("textbox", { name: "Question" }).press("Enter");
  await person.chat().getByText("How much notice do we need to give").last().waitFor();
  await person
    .chat()
    .getByText("may end this agreement by giving the other 30 days’ notice")
    .first()
    .waitFor();
  const invitation = /^Open clause 5, Notice, in Sample agreement\.docx/;
  await page.getByRole("button", { name: invitation }).first().waitFor();
  await person.look("sample-answer");
  await expect.poll(location).toBe("Task workspace");
  expect((await jobs()).filter(({ sampleAgreement }) => sampleAgreement)).toHaveLength(1);

  // The start screen shows its request box only once something lies on the desk.
  const { id } = await page.evaluate(() => kyrIpc.createAgent({ title: "From nothing" }));
  await person.openJob("From nothing");
  await person.ask("Hello");
  const roles = async () =>
    (await page.evaluate((id) => kyrIpc.getChat(id), id)).map(({ role }) => role);
  await expect.poll(roles).toContain("assistant");
  expect([await location(), await page.getByTestId("desk-pane").count()]).toEqual([
    "Task workspace",
    0,
  ]);
});

test("a conversation of each other assistant is imported and goes on", async () => {
  const others = otherAssistants();
  const { person, folder, page, jobs } = await sitDownAtDesk(others.environment);
  const { button, chat, citation } = person;
  others.writeClaudeCode(
    "first",
    claudeCode.chain(folder, [
      claudeCode.person("Which contracts are here?"),
      claudeCode.reply(claudeCode.call("call-1", "Bash", { command: "ls" })),
      claudeCode.result("call-1", "Lease.pdf\nOffer.pdf"),
      claudeCode.reply("A lease and an offer."),
    ]),
  );
  others.writeCodex("second", [
    codex.meta("second", folder),
    codex.prompt("Count the files"),
    codex.call("call-1", "shell", { command: ["ls", "-R"] }),
    codex.reply("There are four."),
  ]);
  others.writeCodex("third", [codex.meta("third", join(folder, "gone")), codex.prompt("Hello")]);
  const broken = others.writeCodex("fourth", ['{"timestamp":"20']);
  const openPicker = async () => {
    await button("New task").first().click();
    await button("Continue a session from another tool").click();
  };
  const conversation = (title: string) =>
    page.getByRole("tabpanel").getByRole("button", { name: title });

  await openPicker();
  await conversation("Which contracts are here?").click();
  await chat().getByText("A lease and an offer.").waitFor();
  await person.ask("What is the rent of the garage?");
  await citation("Parking.pdf · p.1 — supported").waitFor();
  await person.look("imported-verbatim");
  const parts = (await page.evaluate((id) => kyrIpc.getChat(id), (await jobs())[0]!.id))[1]!.parts;
  expect(parts).toMatchObject([{ toolName: "Bash", status: "ok", result: "Lease.pdf\nOffer.pdf" }]);

  await openPicker();
  await page.getByRole("tab", { name: "Codex" }).click();
  await page.getByText("1 hidden — their folder no longer exists").waitFor();
  await page.getByText(`Could not read ${broken}`).waitFor();
  await button("Summary").click();
  await person.look("import-picker");
  await conversation("Count the files").click();
  await chat().getByText("shell ls -R").waitFor();
  await person.ask("What is the rent of the office?");
  await citation("Offer.pdf · p.1 — supported").waitFor();
  await person.look("imported-narrated");

  await openPicker();
  await conversation("Which contracts are here?").getByText("Open").click();
  await citation("Parking.pdf").waitFor();
  expect(await jobs()).toHaveLength(2);
});
