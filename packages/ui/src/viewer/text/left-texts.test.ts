import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { expect, test } from "vitest";
import { leaveText, leftText } from "./left-texts.ts";
import { keptHistory } from "./own-history.ts";

function leave(key: string, length: number, isEdited: boolean): void {
  const { state } = EditorState.create({ doc: "x".repeat(length), extensions: keptHistory }).update(
    isEdited ? { changes: { from: 0, insert: "Now: " } } : {},
  );
  leaveText(key, { state, scroll: EditorView.scrollIntoView(0) });
}

test("reading long texts never costs the history of another, and what is kept stays bounded", () => {
  leave("notes.md", 100, true);
  leave("list.md", 100, false);
  for (const log of ["a.log", "b.log", "c.log"]) leave(log, 6_000_000, false);
  leave("huge.log", 11_000_000, true);
  const kept = ["notes.md", "list.md", "a.log", "b.log", "c.log", "huge.log"].filter(leftText);
  expect(kept).toEqual(["notes.md", "list.md", "c.log"]);
});
