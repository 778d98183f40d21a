import { EditorState, Transaction, type TransactionSpec } from "@codemirror/state";
import { compare } from "@kyr/test-kit/bench.ts";
import { keptHistory, undo, writtenBy } from "./own-history.ts";

const LINES = 5000;

function textOf(line: (index: number) => string): string {
  return Array.from({ length: LINES }, (_, index) => line(index)).join("\n");
}

/** Presses undo in a long text in which a person has written, between others who have then rewritten all of it. */
function undoAfter(steps: number): () => void {
  let state = EditorState.create({
    doc: textOf((index) => `Clause ${index} says what term ${index % 97} means to both parties`),
    extensions: keptHistory,
  });
  let time = 0;
  const update = (change: TransactionSpec) => {
    time += 10_000;
    state = state.update(change, { annotations: Transaction.time.of(time) }).state;
  };
  for (let step = 0; step < steps; step++) {
    const from = state.doc.line(1 + Math.floor((step * LINES) / steps)).to;
    update({ changes: { from, insert: ` mine${step}` }, userEvent: "input.type" });
    if (step % 10 === 0) {
      update({ changes: { from: 0, insert: "theirs " }, annotations: writtenBy.of({}) });
    }
  }
  const insert = textOf((index) => `Row ${index} now has no word about item ${index % 89} at all`);
  update({ changes: { from: 0, to: state.doc.length, insert }, annotations: writtenBy.of({}) });
  return () => undo({ state, dispatch: () => {} });
}

await compare({
  name: "undo after 200 steps, of which others have left nothing, against undo after 10",
  limit: 5,
  subject: undoAfter(200),
  baseline: undoAfter(10),
});
