import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { expect, test } from "vitest";
import { leaveText, leftText } from "./left-texts.ts";

function leave(key: string, length: number, hasHistory: boolean): void {
  const state = EditorState.create({ doc: "x".repeat(length) });
  leaveText(key, { state, scroll: EditorView.scrollIntoView(0), hasHistory });
}

test("reading long texts never costs the history of another, and what is kept stays bounded", () => {
  leave("notes.md", 100, true);
  leave("list.md", 100, false);
  for (const log of ["a.log", "b.log", "c.log"]) leave(log, 6_000_000, false);
  leave("huge.log", 11_000_000, true);
  const kept = ["notes.md", "list.md", "a.log", "b.log", "c.log", "huge.log"].filter(leftText);
  expect(kept).toEqual(["notes.md", "list.md", "c.log"]);
});
