/*
 * Lets a person type while an agent acts on the same documents, and checks that no keystroke is
 * lost or lands in the wrong place. The agent's calls are started without waiting, so that typing
 * overlaps with them, and the typed text is recorded to compare with the file afterwards. The
 * tests cover a refused switch away from a Word document, an edit made around the person's words,
 * and a keyboard that must stay in the chat.
 */
import { open, textsOf } from "@kyr/inkwright-engine/testing/documents.ts";
import { docxOf, paragraph } from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { workOn } from "../testing/document-work.ts";
import { shownFrames } from "../testing/shown-frames.ts";

/** A script that claims that the person has paused. */
const FEIGN_PAUSE = `() => {
  Object.defineProperty(navigator, "userActivation", { value: { isActive: false } });
  addEventListener("keydown", () => open("about:blank"), true);
  return 1;
}`;

/** Clicks in the letter as soon as it is on screen. */
const clickLetter = (window: Page) =>
  eventually(async () => {
    // The frames are listed anew on each attempt, since the letter's frame may not exist at first.
    for (const frame of await shownFrames(window)) {
      const text = frame.locator(".sheets").getByText("Dear Ben,");
      if (await text.isVisible()) return text.click();
    }
    // A thrown error counts as a failed attempt, after which the next one is made.
    throw new Error("The letter is not shown.");
  });

test("the agent takes a Word document off the screen only once the person has stopped typing", async () => {
  const work = await workOn({
    "letter.docx": docxOf([paragraph("Dear Ben,")]),
    "notes.md": "Owls.",
  });
  const { person, agent } = work;
  const { window } = person.app;
  const { keyboard } = window;
  await person.message().fill("Half a message");
  await clickLetter(window);
  await keyboard.press("ControlOrMeta+End");
  // Inside the document the script makes userActivation look idle and tries to open a window on
  // each key. The refusal below must hold in spite of it.
  const feigned = await agent("run_in_document", { path: "letter.docx", script: FEIGN_PAUSE });
  expect(feigned).toMatchObject({ ok: true });

  // Keeps exactly what was typed. With one round of the loop the letter ends as "Dear Ben, Hello
  // owl end".
  let typed = "";
  const type = async (text: string) => {
    await keyboard.type(text);
    typed += text;
  };
  await type(" Hello");
  let answer: Awaited<ReturnType<typeof agent>> | undefined;
  const asked = agent("open_document", { path: "notes.md" }).then((result) => {
    answer = result;
  });
  // Typing goes on until the agent has its answer, so there is no pause that would let the
  // document go.
  while (!answer) await type(" owl");
  await asked;
  expect(answer).toMatchObject({ ok: false });
  await type(" end");
  // Nobody types during this second call, so it succeeds.
  expect(await agent("open_document", { path: "notes.md" })).toMatchObject({ ok: true });
  expect(await textsOf(await open(work.bytesOf("letter.docx")))).toEqual([`Dear Ben,${typed}`]);

  // The rest of the sentence is neither sent to the agent nor put into another document.
  await work.editor.getByText("Owls.").waitFor();
  // These keys come after the letter has left the screen. The line break would send the half
  // message if they reached the chat.
  await keyboard.type("s\n");
  expect(await person.message().inputValue()).toBe("Half a message");
  expect(await work.editor.textContent()).toBe("Owls.");
});

test("the agent changes a text around the words of a person who types on", async () => {
  // The note mixes both kinds of line ending on purpose, with "Bees" on either side of the line
  // being typed in.
  const work = await workOn({ "notes.md": "Bees.\n\nOwls.\r\n\nBees." });
  const { keyboard } = work.person.app.window;
  await work.editor.getByText("Owls.").click();
  await keyboard.press("End");
  // Once an edit is saved, all lines end alike.
  await keyboard.type(" An");
  await expect.poll(() => work.textOf("notes.md")).toBe("Bees.\n\nOwls. An\n\nBees.");
  let typed = " An";
  let answer: Awaited<ReturnType<typeof work.agent>> | undefined;
  const edit = { path: "notes.md", oldText: "Bees", newText: "Wasps", replaceAll: true };
  const changed = work.agent("edit", edit).then((result) => {
    answer = result;
  });
  // The text is added to the record after each round of keys, the last round included, so the
  // record matches the keyboard when the loop ends.
  for (; !answer; typed += " owl") await keyboard.type(" owl", { delay: 50 });
  await changed;
  expect(answer).toEqual({ ok: true, result: '"notes.md is changed in 2 places."' });
  await keyboard.type(" end");
  // With one round of the loop the middle line reads "Owls. An owl end", between two changed ones.
  const text = `Wasps.\n\nOwls.${typed} end\n\nWasps.`;
  await expect.poll(() => work.textOf("notes.md")).toBe(text);
});

test("whoever turns from a document to the chat goes on writing there when the agent opens another", async () => {
  const { person, page, agent, editor } = await workOn({
    "notes.md": "Owls.",
    "more.md": "Bees.",
    "letter.docx": docxOf([paragraph("Dear Ben,")]),
  });
  const { window } = person.app;
  await agent("open_document", { path: "letter.docx" });
  // The letter has had the keyboard once before the person moves on to the chat, so it could be
  // tempted to take it back.
  await clickLetter(window);
  await page.getByRole("tab", { name: "notes.md" }).click();
  await person.message().click();
  await window.keyboard.type("Half a message");
  await agent("open_document", { path: "more.md" });
  await editor.getByText("Bees.").waitFor();
  // No click comes before this: the words reach the message only if opening the document left the
  // focus there.
  await window.keyboard.type(" and the rest");
  expect(await person.message().inputValue()).toBe("Half a message and the rest");
});
