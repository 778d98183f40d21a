/*
 * Checks how the times since the last key press in three pages become two answers: typing in the
 * viewer makes both true, typing in the window's page or the chat only the second.
 */
import type { ShellPage } from "@kyr/shell/page.ts";
import { expect, test } from "vitest";
import { canvasKeyboard } from "./canvas-keyboard.ts";

const pageWith = (sincePress: number) =>
  ({
    // With this address the window's frame doesn't count as a canvas, so the viewer's first frame
    // is the document.
    frames: () => [{ url: "kyr-app://app/", sincePress: async () => sincePress }],
    isFocused: () => false,
  }) as unknown as ShellPage;

test.each([
  ["the document", [Infinity, 1, Infinity], [true, true]],
  ["the window's page", [1, Infinity, Infinity], [false, true]],
  ["the floating chat", [Infinity, Infinity, 1], [false, true]],
  ["nothing", [Infinity, 60_000, Infinity], [false, false]],
])("somebody who has just typed in %s", async (_, times, expected) => {
  const [window, viewer, chat] = times.map(pageWith);
  const { isActive, isWindowActive } = await canvasKeyboard(window, viewer, chat);
  expect([isActive, isWindowActive]).toEqual(expected);
});
