import {
  type Extension,
  RangeSetBuilder,
  StateEffect,
  StateField,
  type Text,
} from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, ViewPlugin } from "@codemirror/view";
import { CITED_LINE_CLASS } from "./source-theme.ts";

/** Replaces the cited lines by those that a character range touches, or by none. */
export const setCitation = StateEffect.define<{ from: number; to: number } | null>();

const citedLine = Decoration.line({
  class: CITED_LINE_CLASS,
  attributes: { "data-citation-highlight": "true" },
});

const citationField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(cited, { changes, effects, newDoc }) {
    const request = effects.findLast((effect) => effect.is(setCitation));
    if (!request) return cited.map(changes);
    return request.value ? decorationOf(newDoc, request.value) : Decoration.none;
  },
  provide: (field) => EditorView.decorations.from(field),
});

function decorationOf(doc: Text, { from, to }: { from: number; to: number }): DecorationSet {
  const lines = new RangeSetBuilder<Decoration>();
  const last = doc.lineAt(to).number;
  for (let number = doc.lineAt(from).number; number <= last; number++) {
    const start = doc.line(number).from;
    lines.add(start, start, citedLine);
  }
  return lines.finish();
}

/** Whoever comes to lines by keyboard that were cited meanwhile begins there, and so sees where they type. */
const caretAtCitation = ViewPlugin.define(
  (view) => ({
    isNew: false,
    update({ transactions }) {
      const isCited = transactions.some(({ effects }) =>
        effects.some((each) => each.is(setCitation)),
      );
      if (isCited) this.isNew = !view.hasFocus;
    },
    arrive() {
      const { value, from } = view.state.field(citationField).iter();
      if (this.isNew && value) view.dispatch({ selection: { anchor: from }, scrollIntoView: true });
      this.isNew = false;
    },
  }),
  {
    eventHandlers: {
      mousedown() {
        this.isNew = false;
      },
      focus() {
        this.arrive();
      },
    },
  },
);

/** Moves the caret to lines that were cited since the person was in the text. */
export function goToCitation(view: EditorView): void {
  view.plugin(caretAtCitation)?.arrive();
}

/** Shows the lines of `setCitation`. */
export const citedLines: Extension = [citationField, caretAtCitation];
