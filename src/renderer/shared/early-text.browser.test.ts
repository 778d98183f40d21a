/*
 * Drives EarlyText with real keyboard and input-method events, then checks the pieces of text it
 * hands over and how writeTyped passes them on to a viewer.
 */
import type { ViewerHandle } from "@kyr/agent-ui/viewer/shared/viewer-handle.ts";
import { expect, onTestFinished, test } from "vitest";
import { cdp, userEvent } from "vitest/browser";
import { EarlyText, writeTyped } from "./early-text.ts";

/**
 * The field is removed after each test, so that no later test types into it.
 */
function take(): EarlyText {
  const early = new EarlyText(document.body);
  onTestFinished(() => early.field.remove());
  early.focus();
  return early;
}

test("the text goes where the person had gone in it, and Backspace takes back only what was typed there", async () => {
  const early = take();
  // The first Backspace removes the doubled "r". The second comes right after Ctrl+End, where
  // nothing has been typed yet, so "Ben" stays whole and "Bye" becomes a piece of its own.
  await userEvent.keyboard("Dearr{Backspace} Ben{Control>}{End}{/Control}{Backspace}Bye");
  early.startWith([{ text: "My " }]);
  expect(early.take()).toEqual([
    { text: "My " },
    { text: "Dear Ben" },
    { text: "Bye", place: "end" },
  ]);
  expect(early.isEmpty).toBe(true);
  // A move of the caret counts even without text: it makes isEmpty false and yields an empty piece
  // with a place.
  await userEvent.keyboard("{Control>}{Home}{/Control}");
  expect([early.isEmpty, early.take()]).toEqual([false, [{ text: "", place: "start" }]]);
});

test("words that are typed to be looked for come into the search, and not into the document", async () => {
  const early = take();
  const search = document.createElement("input");
  document.body.append(search);
  onTestFinished(() => search.remove());
  const written: string[] = [];
  // Ctrl+F divides the typing: "Dear" is written to the viewer, "levy" goes to the search. The
  // pieces that follow join the search as well, even the one with a place.
  await userEvent.keyboard("Dear{Control>}f{/Control}levy{Enter}");
  const viewer = { write: (text: string) => written.push(text), find: () => search.focus() };
  const following = [{ text: " on " }, { text: "homes", place: "end" }] as const;
  writeTyped(viewer as unknown as ViewerHandle, [...early.take(), ...following]);
  expect([written, search.value]).toEqual([["Dear"], "levy on homes"]);
});

test("what an input method is still composing is waited for", async () => {
  const early = take();
  await cdp().send("Input.imeSetComposition", { text: "ね", selectionStart: 1, selectionEnd: 1 });
  // The wait begins while "ね" is still being composed, so take() runs only after "猫" has replaced
  // it.
  const typed = early.untilComposed().then(() => early.take());
  await cdp().send("Input.insertText", { text: "猫" });
  expect(await typed).toEqual([{ text: "猫" }]);
});
