import { scriptedDesktop } from "@kyr/agent-ui/testing/scripted-desktop.ts";
import { type KeptText, MESSAGE_FIELD, withChange } from "@kyr/desktop-protocol/typed-words.ts";
import { KeyedQueue } from "@kyr/node-kit/keyed-queue.ts";
import { expect, test, vi } from "vitest";
import { keptDrafts, wordsHandedOver } from "./kept-words.ts";

const moment = () => new Promise((resolve) => setTimeout(resolve, Math.random() * 5));

/** Two pages over a main process that keeps one text, and takes its time for each call. */
function twoPages(kept: KeptText) {
  const calls = new KeyedQueue();
  const inTurn = <Result>(answer: () => Result) =>
    calls.run("", () => moment().then(answer)).finally(moment);
  const open = () =>
    scriptedDesktop({
      readWords: () => inTurn(() => ({ [MESSAGE_FIELD]: { ...kept } })),
      changeWords: (next) =>
        inTurn(() => {
          const { revision, writer, follows, change } = next;
          if (revision !== kept.revision + 1 || follows !== kept.writer) return false;
          Object.assign(kept, { text: withChange(kept.text, change), revision, writer });
          for (const page of pages) page.emit({ type: "words-changed", ...next });
          return true;
        }),
    });
  const pages = [open(), open()];
  const [one, other] = pages.map((page) => keptDrafts(page, "job")(MESSAGE_FIELD));
  return { one: one!, other: other!, page: pages[0]!, sent: pages[0]!.changeWords };
}

test("what is typed before the kept text has arrived is added to it", async () => {
  const kept = { text: "Kept", revision: 3, writer: "" };
  const { one, other } = twoPages(kept);
  one.set("new");
  await expect.poll(other.read).toBe("Kept\n\nnew");
  expect([one.read(), kept.text]).toEqual(["Kept\n\nnew", "Kept\n\nnew"]);
});

test("two pages that write at once lose no letter, and end with the same text", async () => {
  const kept = { text: "-", revision: 1, writer: "" };
  const { one, other } = twoPages(kept);
  await expect.poll(() => one.read() + other.read()).toBe("--");
  for (const letter of "abcdefghijklmnopqrstuvwxyz") {
    one.set(letter + one.read());
    if (letter > "m") await moment();
    other.set(other.read() + letter.toUpperCase());
    if (letter > "g") await moment();
  }
  await expect.poll(() => one.read() === other.read() && one.read() === kept.text).toBe(true);
  expect([...kept.text].sort().join("")).toBe(
    "-ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz",
  );
});

test("each letter is sent at once, and alone", async () => {
  const kept = { text: "long ".repeat(20_000), revision: 1, writer: "" };
  const { one, sent } = twoPages(kept);
  await expect.poll(one.read).toBe(kept.text);
  for (const letter of "abcdefgh") one.set(one.read() + letter);
  expect(sent.mock.calls.map(([{ change }]) => change.inserted).join("")).toBe("abcdefgh");
  await expect.poll(() => kept.text.endsWith("abcdefgh")).toBe(true);
  expect(sent).toHaveBeenCalledTimes(8);
});

test("a field that is filled faster than it is kept holds up nothing, and ends as it is", async () => {
  const kept = { text: "-", revision: 1, writer: "" };
  const { one, sent } = twoPages(kept);
  await expect.poll(one.read).toBe("-");
  for (let count = 1; count <= 1000; count++) one.set(`${count}`);
  await expect.poll(() => kept.text).toBe("1000");
  expect(sent.mock.calls.length).toBeLessThan(50);
});

test("a page that is about to close hands over what is still waiting", async () => {
  const kept = { text: "-", revision: 1, writer: "" };
  const { one, page } = twoPages(kept);
  await expect.poll(one.read).toBe("-");
  for (let count = 0; count < 100; count++) one.set(`${one.read()}a`);
  await wordsHandedOver(page);
  expect(kept.text).toBe(`-${"a".repeat(100)}`);
  page.changeWords.mockRejectedValue(new Error("no room"));
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  one.set("lost");
  await wordsHandedOver(page);
  expect(error).toHaveBeenCalledOnce();
  error.mockRestore();
});
