/*
 * Checks what happens to an open document when its file is changed from outside the app. Each test
 * opens documents through workOn, writes to the disk behind the app's back and then looks at the
 * screen, the file or both. Some writes are whole and must show, others are empty or cut short and
 * must not replace what is shown. Where the person has edits of their own, neither side may be
 * lost without being asked about.
 */
import { spawn } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { docxOf, paragraph } from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { addForm, alteredLease, unopened } from "@kyr/pagewell-viewer/testing/fixtures.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { paragraph as pdfParagraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { workOn } from "../testing/document-work.ts";
import { pdfViewer } from "../testing/pdf-viewer-frame.ts";
import { shownFrames } from "../testing/shown-frames.ts";

test("what another program writes shows on screen beside a log that grows", async () => {
  const { page, write, pathOf } = await workOn({ "notes.md": "Owls.", "app.log": "" });
  // The path is passed as the argument after the script, which sh makes $0, so it needs no quoting
  // inside the script. With a pause of 20 ms the log grows up to 50 times a second.
  const grow = `while :; do echo line >> "$0"; sleep 0.02; done`;
  const log = spawn("sh", ["-c", grow, pathOf("app.log")]);
  // The loop has no end of its own and would outlive the test.
  onTestFinished(() => void log.kill());
  await page.getByText("Owls.").waitFor();
  write("notes.md", "Bats.");
  await page.getByText("Bats.").waitFor({ timeout: 10_000 });
});

test("a document outside the task's folder is followed as well", async () => {
  const { page, agent } = await workOn({ "notes.md": "Owls." });
  const elsewhere = join(temporaryFolder(), "plan.md");
  writeFileSync(elsewhere, "Foxes.");
  // The path is absolute and lies in another temporary folder, so watching the task's folder alone
  // would miss its changes.
  expect(await agent("open_document", { path: elsewhere })).toMatchObject({ ok: true });
  await page.getByText("Foxes.").waitFor();
  // A late change in the task's folder would have the screen compared as well.
  await sleep(2000);
  writeFileSync(elsewhere, "Hares.");
  await page.getByText("Hares.").waitFor();
});

test("a link opens a file from a Mac, whose name is encoded otherwise", async () => {
  const name = "Übersicht.md";
  // On disk the Ü is stored as a U followed by a combining mark, while the link encodes the name
  // as it is written above. The two differ in their bytes and match only once both are normalized.
  const { person, page } = await workOn({ "notes.md": "Owls.", [name.normalize("NFD")]: "Bats." });
  await person.ask(`say See [the overview](${encodeURI(name)}).`);
  await person.chat().getByText("the overview", { exact: true }).last().click();
  await page.getByText("Bats.").waitFor();
});

test("a PDF that another program writes stays on screen while the caret is in its form", async () => {
  const form = await alteredLease(addForm);
  const { person, page, write, bytesOf } = await workOn({ "lease.pdf": form });
  const { keyboard } = person.app.window;
  // Looks the viewer up on every call, so that no locator is kept for a frame that was replaced in
  // the meantime.
  const surname = async () => (await pdfViewer(person)).locator('[name="surname"]');
  const expectSaved = (value: string) =>
    expect
      .poll(async () => (await unopened(new Uint8Array(bytesOf("lease.pdf"))).listFields())[0])
      .toMatchObject({ value });
  await (await surname()).click();
  await keyboard.type("12");
  await expectSaved("12");
  // Puts back the form without the 12, while the caret is still in the field.
  write("lease.pdf", form);
  // Gives the app ample time to take up the change. The field must still hold its 12 afterwards:
  // typing 000 has to give 12000, and a reload would leave 000.
  await sleep(5000);
  await keyboard.type("000");
  await page.getByRole("alertdialog", { name: "lease.pdf changed on disk" }).waitFor();
  await person.button("Keep mine, overwrite the file").click();
  await expectSaved("12000");

  write("lease.pdf", form);
  // The click on the page's text takes the caret out of the form. The file from disk may then be
  // shown, and its surname is empty.
  await (await pdfViewer(person)).getByText("Section 1").click();
  await expect.poll(async () => (await surname()).inputValue()).toBe("");
});

test("what others enter in a PDF shows though the caret is in a field, and it stays there", async () => {
  const form = await alteredLease(addForm);
  const { person, write, bytesOf } = await workOn({ "lease.pdf": form });
  const field = async (name: string) => (await pdfViewer(person)).locator(`[name="${name}"]`);
  await (await field("surname")).click();
  // Acts as the other program: it ticks a box in its own copy of the form and leaves the surname
  // alone.
  const filled = unopened(form);
  await filled.setFields({ agree: true });
  write("lease.pdf", filled.export());
  await expect.poll(async () => (await field("agree")).isChecked(), { timeout: 15_000 }).toBe(true);
  // Typed without another click, so it reaches the surname only if the caret is still there after
  // the change was shown.
  await person.app.window.keyboard.type("Berg ");
  const values = async () => {
    const fields = await unopened(new Uint8Array(bytesOf("lease.pdf"))).listFields();
    // The first two fields are the surname and the box, in this order.
    return fields.slice(0, 2).map(({ value }) => value);
  };
  await expect.poll(values).toEqual(["Berg ", true]);
  const enter = async (entry: Record<string, string | boolean>) => {
    // Starts from the file as it is now, so what the person has saved stays in it and only the
    // given entry changes.
    const newer = unopened(new Uint8Array(bytesOf("lease.pdf")));
    await newer.setFields(entry);
    write("lease.pdf", newer.export());
  };
  await enter({ agree: false });
  await expect
    .poll(async () => (await field("agree")).isChecked(), { timeout: 15_000 })
    .toBe(false);
  await person.app.window.keyboard.type("Lund");
  // "Lund" lands behind "Berg " only if the second outside change also left the caret and the text
  // in place.
  await expect.poll(values).toEqual(["Berg Lund", false]);

  await (await field("agree")).click();
  await expect.poll(values).toEqual(["Berg Lund", true]);
  await enter({ surname: "Ode" });
  const surname = async () => (await field("surname")).inputValue();
  await expect.poll(surname, { timeout: 15_000 }).toBe("Ode");
});

const lettersOf = (...texts: string[]) => texts.map((text) => docxOf([paragraph(text)]));
const leasesOf = (...texts: string[]) =>
  Promise.all(texts.map((text) => samplePdf([pdfParagraph(100, text)])));

test.each<[string, () => Promise<Uint8Array[]> | Uint8Array[]]>([
  ["letter.docx", () => lettersOf("Owls hunt.", "Bats sleep.")],
  ["lease.pdf", () => leasesOf("Owls hunt.", "Bats sleep.")],
])(
  "%s stays on screen while its file can't be opened, and the person is told",
  async (name, make) => {
    const [first, second] = await make();
    const { person, page, write } = await workOn({ [name]: first! });
    const shows = async (text: string) => {
      const frames = await shownFrames(person.app.window);
      // The text counts only inside a document's own pages. Both selectors are tried in each
      // frame, so the check is the same for the two formats.
      const pages = frames.map((frame) => frame.locator(".sheets, .textLayer").getByText(text));
      return (await Promise.all(pages.map((found) => found.count()))).some((count) => count > 0);
    };
    await expect.poll(() => shows("Owls hunt.")).toBe(true);
    const notice = page.getByText("The new version of this document can't be opened");
    // One version is empty and the other ends after 400 bytes, and each has to be explained in its
    // own words.
    const versions = [
      [new Uint8Array(), "(0 bytes)"],
      [first!.subarray(0, 400), "damaged"],
    ] as const;
    for (const [damaged, reason] of versions) {
      write(name, damaged);
      await person.button("Details").click();
      await page.getByText(reason).waitFor();
      await notice.waitFor();
      expect(await shows("Owls hunt.")).toBe(true);
    }
    await person.look(`unreadable-${name}`);
    write(name, second!);
    await expect.poll(() => shows("Bats sleep.")).toBe(true);
    // The old text has to be gone as well, not merely joined by the new one.
    expect(await shows("Owls hunt.")).toBe(false);
    await notice.waitFor({ state: "detached" });
  },
);

test.each<[string, string, () => Promise<Uint8Array> | Uint8Array]>([
  ["letter.docx", "Document", () => docxOf([paragraph("Owls hunt.")])],
  ["lease.pdf", "surname", () => alteredLease(addForm)],
])(
  "whoever gives up edits of %s for a file that can't be opened keeps them, and learns why",
  async (name, field, make) => {
    const whole = await make();
    const { person, page, write, bytesOf, holdAutosave } = await workOn({ [name]: whole });
    const { window } = person.app;
    // As long as no frame has exactly one such field, indexOf gives -1, the lookup throws and
    // eventually tries again.
    const target = await eventually(async () => {
      const frames = await shownFrames(window);
      const fields = frames.map((frame) => frame.getByRole("textbox", { name: field }));
      const counts = await Promise.all(fields.map((found) => found.count()));
      return fields[counts.indexOf(1)]!.first();
    });
    // Has to come before the typing, or the edits could be saved before the file is damaged.
    await holdAutosave();
    await target.click();
    await window.keyboard.type("Mine");
    await page.getByRole("img", { name: "Unsaved changes" }).waitFor();
    // Keeps the first half, rounded down: of 1,001 bytes, 500 remain.
    const damaged = whole.subarray(0, whole.length >> 1);
    write(name, damaged);
    // The person gives up their edits, but the file can't be loaded in their place, so the edits
    // have to stay.
    await person.button("Discard mine, load from disk").click();
    await page.getByText("The new version of this document can't be opened").waitFor();

    await target.click();
    await window.keyboard.press("ControlOrMeta+s");
    await page.getByText("yours is the only version that can be read").waitFor();
    // The shortcut alone must not overwrite the file. It still holds the damaged bytes until the
    // person confirms.
    expect(bytesOf(name).equals(damaged)).toBe(true);
    await person.button("Keep mine, overwrite the file").click();
    await expect.poll(() => bytesOf(name).length).toBeGreaterThan(damaged.length);
  },
);

test("a text keeps its place while another program writes its file anew", async () => {
  const notes = Array.from({ length: 500 }, (_, line) => `Owl ${line}`).join("\n");
  const { person, page, write, editor } = await workOn({ "notes.md": notes });
  await editor.click();
  await person.app.window.keyboard.press("ControlOrMeta+End");
  const last = editor.getByText("Owl 499");
  // These are the states of a file that is being written. The whole text has 3,889 characters, so
  // 2,000 are about half of it, and none of the three states holds the last line, which must stay
  // in view.
  for (const size of [0, 500, 2000]) {
    write("notes.md", notes.slice(0, size));
    await sleep(1000);
    expect(await last.isVisible()).toBe(true);
  }
  write("notes.md", `Bats.\n${notes}`);
  await page.getByText("Ln 501").waitFor();
  expect(await last.isVisible()).toBe(true);
  // A short text that replaces the long one has to show in the end, so the patience with cut files
  // has its limit.
  write("notes.md", "Gone.");
  await editor.getByText("Gone.").waitFor();
});
