/*
 * Leaves the app by closing, reloading, quitting, restarting and signing out while something in it
 * is still unsaved. Saves are made to fail by a foreign change, a read-only file, a deleted file
 * or a simulated full disk. The tests then compare the question on screen, the text on disk and
 * what the next start reports. Where an edit must still be unsaved when the file changes
 * underneath, `holdAutosave` has to come before the typing. The last test does the same for
 * half-written chat messages, which have no file.
 */
import { chmodSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { workOn } from "../testing/document-work.ts";
import { sitDownSignedIn } from "../testing/shared-person.ts";

declare const kyrIpc: DesktopClient;

/** Edits that can't be saved when the window is closed or loaded anew, or when the app ends. */

test("no way of leaving the window drops edits that can't be saved without asking", async () => {
  const work = await workOn({ "notes.md": "Owls." });
  const { person, page, editor, write, remove, textOf, typeAtEnd, holdAutosave } = work;
  const { window } = person.app;
  // This question is looked up in the window, and the one about a change on disk in the page, so
  // both can be open at once.
  const question = () =>
    person.app.window.getByRole("alertdialog", { name: "Save changes to notes.md?" });
  const answer = (name: string) => question().getByRole("button", { name }).click();
  const close = () => person.app.window.getByRole("button", { name: "Close", exact: true }).click();

  // Waiting until the question is gone matters: the next attempt has to raise one of its own, and
  // a leftover with the same text would pass for it.
  async function staysAfter(leave: () => Promise<void>, problem: string) {
    await leave();
    await question().getByText(problem).waitFor();
    await answer("Cancel");
    await question().waitFor({ state: "detached" });
  }

  // Without this, " Mine." might be saved before the file gets its other content, and there would
  // be no conflict.
  await holdAutosave();
  await typeAtEnd(" Mine.");
  write("notes.md", "Theirs.");
  await page.getByRole("alertdialog", { name: "notes.md changed on disk" }).waitFor();
  const hasChanged = "notes.md has changed on disk.";
  await staysAfter(close, hasChanged);
  await staysAfter(() => window.keyboard.press("Control+r"), hasChanged);
  await staysAfter(() => window.keyboard.press("Control+q"), hasChanged);
  // The keys are for the question on top, not for the one in the page.
  await close();
  await question().waitFor();
  // A dialog of the page would fetch the focus back in its next frame.
  await page.evaluate(async () => {
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
  });
  await window.keyboard.press("Escape");
  await question().waitFor({ state: "detached" });
  expect(textOf("notes.md")).toBe("Theirs.");
  await person.button("Keep mine, overwrite the file").click();
  await expect.poll(() => textOf("notes.md")).toBe("Owls. Mine.");

  // Nobody may write the file from here on, so the same question has to give another reason.
  chmodSync(work.pathOf("notes.md"), 0o444);
  await typeAtEnd(" More.");
  await staysAfter(close, "notes.md can't be saved (it is read-only).");
  // The reason follows the state of the file when the question is asked: with the file gone, its
  // read-only mode no longer counts.
  remove("notes.md");
  const anew = `notes.md was deleted or moved. Saving writes it anew as ${work.pathOf("notes.md")}.`;
  await staysAfter(close, anew);
  expect(await editor.textContent()).toBe("Owls. Mine. More.");

  // Nobody can answer a signal, so the edits are kept and the next start says where.
  write("notes.md", "Theirs again.");
  await person.restart();
  const copy = work.pathOf("notes (unsaved edits).md");
  await person.app.page.getByText(copy).waitFor();
  expect(textOf("notes (unsaved edits).md")).toBe("Owls. Mine. More.");
  expect(textOf("notes.md")).toBe("Theirs again.");
});

test("edits that were discarded are not brought back by the next start", async () => {
  const { person, page, editor, pathOf, typeAtEnd } = await workOn({ "notes.md": "Owls." });
  const { window } = person.app;
  chmodSync(pathOf("notes.md"), 0o444);
  await typeAtEnd(" Mine.");
  // Once this shows, a save has been tried and has failed, so the document is closed with an edit
  // that exists only in the app.
  await page.getByText("notes.md can't be saved (it is read-only).").waitFor();
  await window.keyboard.press("ControlOrMeta+w");
  await window.getByRole("button", { name: "Discard" }).click();
  await editor.waitFor({ state: "detached" });
  await person.restart();
  // The list itself is asked for, since a notice missing from the screen might just not have
  // appeared yet.
  const notices = await person.app.page.evaluate(() => kyrIpc.getStartupNotices());
  expect(notices.recoveredEdits).toEqual([]);
});

test("edits that gave way to the disk's version are not brought back by the next start", async () => {
  const { person, write, typeAtEnd, holdAutosave } = await workOn({ "notes.md": "Owls." });
  await holdAutosave();
  await typeAtEnd(" Mine.");
  write("notes.md", "Theirs.");
  await person.button("Discard mine, load from disk").click();
  // Shows that the choice has been carried out. A restart before that could still find " Mine."
  // unsaved.
  await person.app.page.getByText("Theirs.").waitFor();
  await person.restart();
  const notices = await person.app.page.evaluate(() => kyrIpc.getStartupNotices());
  expect(notices.recoveredEdits).toEqual([]);
});

test("edits for which the disk has no space are asked about, and saved once it has", async () => {
  // The file at this path works as a switch: the test writes the document's folder into it to make
  // saves fail, and removes it to let them through.
  const fullDisk = join(temporaryFolder(), "full-disk");
  // Node loads a module given with `--import` ahead of a program's own code, so the simulated full
  // disk is in place before the app writes anything.
  const work = await workOn(
    { "notes.md": "Owls." },
    {
      TEST_FULL_DISK: fullDisk,
      NODE_OPTIONS: `--import=${new URL("../testing/full-disk.ts", import.meta.url)}`,
    },
  );
  const { person, page, textOf, typeAtEnd } = work;
  const { window } = person.app;
  // Has no full stop, because it runs on into a longer sentence when a message is held back.
  const problem = "notes.md can't be saved (the disk is full)";

  writeFileSync(fullDisk, dirname(work.pathOf("notes.md")));
  await typeAtEnd(" Bring a torch.");
  await page.getByText(`${problem}.`, { exact: true }).waitFor();
  await person.ask("say Hello.");
  await page.getByText(`${problem}, so your message wasn't sent.`, { exact: true }).waitFor();
  // The message that wasn't sent has to be in the box again, so that the person needn't type it
  // twice.
  await expect.poll(() => person.message().inputValue()).toBe("say Hello.");
  await window.getByRole("button", { name: "Close", exact: true }).click();
  const question = window.getByRole("alertdialog", { name: "Save changes to notes.md?" });
  await question.getByText(`${problem}.`).waitFor();
  await question.getByRole("button", { name: "Cancel" }).click();
  expect(textOf("notes.md")).toBe("Owls.");

  rmSync(fullDisk);
  // Nothing is typed or pressed after the space is back, so the app has to try the save again by
  // itself.
  await expect.poll(() => textOf("notes.md")).toBe("Owls. Bring a torch.");

  writeFileSync(fullDisk, dirname(work.pathOf("notes.md")));
  const edit = { path: "notes.md", oldText: "Owls", newText: "Bats" };
  // A failed save doesn't take the agent's edit back. The agent is told that it failed, yet "Bats"
  // reaches the disk once the switch file is gone.
  expect(await work.agent("edit", edit)).toMatchObject({ ok: false });
  rmSync(fullDisk);
  await expect.poll(() => textOf("notes.md")).toBe("Bats. Bring a torch.");
});

test("the last words are saved before the sign-in screen takes the window", async () => {
  const work = await workOn({ "notes.md": "Owls." });
  const { person, page, textOf, typeAtEnd, holdAutosave } = work;
  const { window } = person.app;
  const gate = person.button("Sign in to Veltrane Tavri");
  const question = window.getByRole("alertdialog", { name: "Save changes to notes.md?" });
  await holdAutosave();

  // What can't be saved stays on screen until it is.
  chmodSync(work.pathOf("notes.md"), 0o444);
  await typeAtEnd(" Bring a torch.");
  await page.evaluate(() => kyrIpc.signOut());
  await question.getByRole("button", { name: "Cancel" }).click();
  expect(await gate.isVisible()).toBe(false);
  // Cancel has kept the document on screen but hasn't withdrawn the sign-out. As soon as the file
  // can be written, the edit is saved and the sign-in screen comes without a second request.
  chmodSync(work.pathOf("notes.md"), 0o644);
  await gate.waitFor();
  // Read once and without polling: the save must be over by the time the sign-in screen shows.
  expect(textOf("notes.md")).toBe("Owls. Bring a torch.");
});

test("a message that is only half written is there again after a reload and a restart", async () => {
  const person = await sitDownSignedIn(temporaryFolder());
  const { button, message } = person;
  const openFolder = () => button(/^Open a folder/).click();
  await openFolder();
  await message().pressSequentially("Which birds");
  await person.app.window.keyboard.press("Control+r");
  // The reload closes the folder. Without this wait, the steps below could still find the old
  // page's box and pass without a reload.
  await message().waitFor({ state: "detached" });
  await openFolder();
  await expect.poll(() => message().inputValue()).toBe("Which birds");
  await message().fill("Which owls?");
  await button("Start").click();
  await person.chat().waitFor();

  // From here two drafts exist in one chat: a new message, and a changed version of the one
  // already sent.
  await message().pressSequentially("And where do");
  const edited = () => person.chat().getByRole("textbox", { name: "Edit message" });
  await person.chat().getByRole("button", { name: "Edit", exact: true }).click();
  // `fill` puts the line break in as text and doesn't press Enter, so the draft has two lines to
  // bring back.
  await edited().fill("Which owls and\nwhich");
  await person.restart();
  await openFolder();
  // Start used up the draft of this screen, and the chat's own drafts stay with the chat until it
  // is opened.
  expect(await message().inputValue()).toBe("");
  await button(/^Which owls\?/).click();
  await expect.poll(() => message().inputValue()).toBe("And where do");
  await expect.poll(() => edited().inputValue()).toBe("Which owls and\nwhich");
});
