import { expect, test } from "vitest";
import { runTurn } from "../testing/agent-turns.ts";
import { workOn } from "../testing/document-work.ts";

/** What the person edits in a document that an agent's page embeds. */

/** A page with a small editor of its own. The document's bytes are its text. */
const LETTER_PAGE = `<script type="text/plain" id="bytes" data-kyr-document="letter.docx"></script>
<textarea id="field" aria-label="Letter"></textarea>
<script>
  field.value = atob(bytes.textContent);
  const doc = { export: async () => new TextEncoder().encode(field.value).buffer };
  const on = (_, listener) => field.addEventListener("input", listener);
  const editor = { on, currentDocument: () => doc };
  kyrCanvas.registerViewer({ docPath: "letter.docx", kind: "inkwright", editor, document: doc });
</script>`;

test("edits in an agent's page are asked about, saved and shown again", async () => {
  const work = await workOn({
    "notes.md": "Owls.",
    "letter.docx": "Dear",
    "letter.html": LETTER_PAGE,
  });
  const { person, page, model, job, agent, editor, write, textOf } = work;
  const { window } = person.app;
  const letter = page.frameLocator("[data-testid=canvas-frame]").getByLabel("Letter");
  const question = window.getByRole("alertdialog", { name: "Save changes to letter.docx?" });
  const conflict = page.getByRole("alertdialog", { name: "letter.docx changed on disk" });

  async function type(text: string) {
    await letter.click();
    await window.keyboard.press("ControlOrMeta+End");
    await window.keyboard.type(text);
    await page.getByRole("img", { name: "Unsaved changes" }).waitFor();
  }

  expect(await agent("show_page", { file: "letter.html", title: "Letter" })).toMatchObject({
    ok: true,
  });
  await type(" Sir");
  for (const leave of ["New task", "Settings"]) {
    await person.button(leave).click();
    await question.getByRole("button", { name: "Cancel" }).click();
    await question.waitFor({ state: "detached" });
  }
  expect((await agent("show_page", { file: "letter.html" })).result).toContain(
    "the open document's unsaved edits, so nothing was shown",
  );

  await window.keyboard.press("ControlOrMeta+s");
  await expect.poll(() => textOf("letter.docx")).toBe("Dear Sir");
  await page.getByRole("tab", { name: "notes.md" }).click();
  await editor.getByText("Owls.").waitFor();
  await page.getByRole("tab", { name: "Letter" }).click();
  await expect.poll(() => letter.inputValue()).toBe("Dear Sir");
  await type(", hello");
  await window.keyboard.press("ControlOrMeta+s");
  await expect.poll(() => textOf("letter.docx")).toBe("Dear Sir, hello");

  write("letter.docx", "Theirs");
  await type(" again");
  await window.keyboard.press("ControlOrMeta+s");
  await conflict.waitFor();
  expect(textOf("letter.docx")).toBe("Theirs");
  expect((await agent("open_document", { path: "notes.md" })).result).toContain(
    "the person is being asked which version to keep",
  );
  await person.button("Keep mine, overwrite the file").click();
  await expect.poll(() => textOf("letter.docx")).toBe("Dear Sir, hello again");
  const heard = model.nextRequest();
  await runTurn(job, "say Go on.");
  expect(await heard).toContain("The person kept their own version");

  write("letter.docx", "Theirs");
  await type("!");
  await person.button("New task").click();
  await question.getByRole("button", { name: "Save" }).click();
  await conflict.waitFor();
  await person.button("Discard mine, load from disk").click();
  await expect.poll(() => letter.inputValue()).toBe("Theirs");
});
