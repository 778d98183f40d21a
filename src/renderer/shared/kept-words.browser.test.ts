import { scriptedDesktop } from "@kyr/agent-ui/testing/scripted-desktop.ts";
import { type KeptText, MESSAGE_FIELD, withChange } from "@kyr/desktop-protocol/typed-words.ts";
import { expect, test } from "vitest";
import { keptDrafts } from "./kept-words.ts";

/** Two pages over a main process that keeps one text, and answers each call a moment later. */
function twoPages(kept: KeptText) {
  const moment = () => new Promise((resolve) => setTimeout(resolve, Math.random() * 5));
  const open = () =>
    scriptedDesktop({
      async readWords() {
        await moment();
        return { [MESSAGE_FIELD]: { ...kept } };
      },
      async changeWords({ owner, field, revision, change }) {
        await moment();
        if (revision !== kept.revision + 1) return false;
        Object.assign(kept, { text: withChange(kept.text, change), revision });
        for (const page of pages)
          page.emit({ type: "words-changed", owner, field, revision, change });
        await moment();
        return true;
      },
    });
  const pages = [open(), open()];
  const [one, other] = pages.map((page) => keptDrafts(page, "job")(MESSAGE_FIELD));
  return { one: one!, other: other!, moment, calls: () => pages[0]!.changeWords.mock.calls };
}

test("what is typed before the kept text has arrived is added to it", async () => {
  const kept = { text: "Kept", revision: 3 };
  const { one, other } = twoPages(kept);
  one.set("new");
  await expect.poll(other.read).toBe("Kept\n\nnew");
  expect([one.read(), kept.text]).toEqual(["Kept\n\nnew", "Kept\n\nnew"]);
});

test("two pages that write at once lose no letter, and end with the same text", async () => {
  const kept = { text: "-", revision: 1 };
  const { one, other, moment } = twoPages(kept);
  await expect.poll(() => one.read() + other.read()).toBe("--");
  for (const letter of "abcdefghijklmnopqrstuvwxyz") {
    one.set(letter + one.read());
    await moment();
    other.set(other.read() + letter.toUpperCase());
    await moment();
  }
  await expect.poll(() => one.read() === other.read() && one.read() === kept.text).toBe(true);
  expect([...kept.text].sort().join("")).toBe(
    "-ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz",
  );
});

test("a letter in a long text is sent alone, and quick ones together", async () => {
  const kept = { text: "long ".repeat(20_000), revision: 1 };
  const { one, calls } = twoPages(kept);
  await expect.poll(one.read).toBe(kept.text);
  for (const letter of "abcdefgh") one.set(one.read() + letter);
  await expect.poll(() => kept.text.endsWith("abcdefgh")).toBe(true);
  expect(calls().length).toBe(2);
  expect(JSON.stringify(calls()).length).toBeLessThan(500);
});
