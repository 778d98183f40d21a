import { appendFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { workOn } from "../testing/document-work.ts";

test("what other programs write shows on screen, beside a log that grows and outside the folder", async () => {
  const { page, agent, write, pathOf } = await workOn({ "notes.md": "Owls.", "app.log": "" });
  const log = setInterval(() => appendFileSync(pathOf("app.log"), "line\n"), 50);
  onTestFinished(() => clearInterval(log));
  await page.getByText("Owls.").waitFor();
  write("notes.md", "Bats.");
  await page.getByText("Bats.").waitFor();

  const elsewhere = join(temporaryFolder(), "plan.md");
  writeFileSync(elsewhere, "Foxes.");
  expect(await agent("open_document", { path: elsewhere })).toMatchObject({ ok: true });
  await page.getByText("Foxes.").waitFor();
  clearInterval(log);
  writeFileSync(elsewhere, "Hares.");
  await page.getByText("Hares.").waitFor();
});

test("a link opens a file from a Mac, whose name is encoded otherwise", async () => {
  const name = "Übersicht.md";
  const { person, page } = await workOn({ "notes.md": "Owls.", [name.normalize("NFD")]: "Bats." });
  await person.ask(`say See [the overview](${encodeURI(name)}).`);
  await person.chat().getByText("the overview", { exact: true }).last().click();
  await page.getByText("Bats.").waitFor();
});
