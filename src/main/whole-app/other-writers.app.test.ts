import { spawn } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { workOn } from "../testing/document-work.ts";

test("what another program writes shows on screen beside a log that grows", async () => {
  const { page, write, pathOf } = await workOn({ "notes.md": "Owls.", "app.log": "" });
  const grow = `while :; do echo line >> "$0"; sleep 0.02; done`;
  const log = spawn("sh", ["-c", grow, pathOf("app.log")]);
  onTestFinished(() => void log.kill());
  await page.getByText("Owls.").waitFor();
  write("notes.md", "Bats.");
  await page.getByText("Bats.").waitFor({ timeout: 10_000 });
});

test("a document outside the task's folder is followed as well", async () => {
  const { page, agent } = await workOn({ "notes.md": "Owls." });
  const elsewhere = join(temporaryFolder(), "plan.md");
  writeFileSync(elsewhere, "Foxes.");
  expect(await agent("open_document", { path: elsewhere })).toMatchObject({ ok: true });
  await page.getByText("Foxes.").waitFor();
  // A late change in the task's folder would have the screen compared as well.
  await sleep(2000);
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
