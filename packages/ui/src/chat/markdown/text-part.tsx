import type { ChatPart } from "@kyr/desktop-protocol/records.ts";
import { memo, useContext, useId, useMemo, useState } from "react";
import type { Components } from "react-markdown";
import { DrawnMarkdown } from "../../lib/drawn-markdown.tsx";
import { hasSameItems } from "../../lib/has-same-items.ts";
import { KEYBOARD_SCROLLABLE } from "../../lib/keyboard-scrollable.ts";
import { DrawnStretch, UndrawnStretch } from "../../lib/prose-stretch.tsx";
import { glueChipPunctuation } from "./chip-punctuation.ts";
import {
  CitationChecksContext,
  CitationFocusContext,
  PartCitationFocusContext,
  SectionOffsetContext,
} from "./citation-contexts.ts";
import { citationUrlTransform, MarkdownAnchor } from "./markdown-anchor.tsx";
import {
  drawingLength,
  type MarkdownPiece,
  markdownSections,
  stretchesOf,
} from "./markdown-sections.ts";
import { sourceOf } from "./streaming-markdown.ts";
import { usePacedText } from "./use-paced-text.ts";

/** A text of the conversation, rendered as Markdown with its citations. */
export function TextPart({ part }: { readonly part: Extract<ChatPart, { kind: "text" }> }) {
  const streaming = part.streaming === true;
  const [hasGrown] = useState(streaming);
  const text = usePacedText(part.text, streaming);
  const source = useMemo(() => sourceOf({ text, streaming }), [text, streaming]);
  const outerChecks = useContext(CitationChecksContext);
  const finished = streaming ? undefined : source;
  const checks = useMemo(
    () => ({ ...outerChecks, streaming, ...(finished !== undefined && { source: finished }) }),
    [outerChecks, streaming, finished],
  );
  const focus = useContext(CitationFocusContext);
  return (
    <CitationChecksContext value={checks}>
      <PartCitationFocusContext value={focus?.part === part ? focus : undefined}>
        <Prose source={source} hasGrown={hasGrown} />
      </PartCitationFocusContext>
    </CitationChecksContext>
  );
}

const REHYPE_PLUGINS = [() => glueChipPunctuation];

const COMPONENTS: Components = {
  a: MarkdownAnchor,
  // Loading an image would send whatever the agent put into its address to a server of its choice.
  img: ({ alt }) => alt && <span className="text-muted-foreground italic">{alt}</span>,
  input: ({ checked }) => (
    <input type="checkbox" disabled checked={checked} aria-label={checked ? "Done" : "Not done"} />
  ),
  pre: ({ children }) => <pre {...KEYBOARD_SCROLLABLE}>{children}</pre>,
  table: ({ children }) => <table {...KEYBOARD_SCROLLABLE}>{children}</table>,
};

/** In characters. When the last stretch is shorter, the one before it is in sight as well. */
const LENGTH_IN_SIGHT = 2_500;

/** In characters. Of a longer text, all but the end is drawn when the page has time, whatever its age. */
const LONGEST_DRAWN_WHOLE = 50_000;

interface ProseProps {
  readonly source: string;
  /** Whether the text was still growing when it was first shown. */
  readonly hasGrown: boolean;
}

const Prose = memo(function Prose({ source, hasGrown }: ProseProps) {
  const focus = useContext(PartCitationFocusContext);
  const isDrawnWhole = !hasGrown && drawingLength(source) < LONGEST_DRAWN_WHOLE;
  const stretches = stretchesOf(markdownSections(source));
  const end = source.slice(stretches.at(-1)![0]!.offset);
  const countInSight = drawingLength(end) < LENGTH_IN_SIGHT ? 2 : 1;
  return (
    <div className="flex min-w-0 flex-col">
      {stretches.map((sections, index) => {
        const { offset } = sections[0]!;
        // What is drawn above a citation later would move it away from where the scroll is heading.
        const leadsToFocus = focus !== undefined && focus.offset >= offset;
        return (
          <Stretch
            key={offset}
            sections={sections}
            isLast={index === stretches.length - 1}
            isUrgent={isDrawnWhole || leadsToFocus || index >= stretches.length - countInSight}
          />
        );
      })}
    </div>
  );
});

interface StretchProps {
  readonly sections: readonly MarkdownPiece[];
  readonly isLast: boolean;
  /** Otherwise the stretch is drawn when the page has time or it is scrolled near, and stays so. */
  readonly isUrgent: boolean;
}

const Stretch = memo(function Stretch({ sections, isLast, isUrgent }: StretchProps) {
  const [isDrawn, setDrawn] = useState(isUrgent);
  if (isUrgent && !isDrawn) setDrawn(true);
  if (isDrawn) {
    return (
      <DrawnStretch isLast={isLast}>
        {sections.map(({ offset, ...piece }) => (
          <SectionOffsetContext key={offset} value={offset}>
            <Section {...piece} />
          </SectionOffsetContext>
        ))}
      </DrawnStretch>
    );
  }
  const length = sections.reduce((sum, { text }) => sum + text.length, 0);
  return <UndrawnStretch length={length} onDraw={() => setDrawn(true)} />;
}, showsTheSame);

function showsTheSame(
  { sections: a, ...before }: StretchProps,
  { sections: b, ...after }: StretchProps,
): boolean {
  const texts = (sections: readonly MarkdownPiece[]) => sections.map(({ text }) => text);
  return (
    hasSameItems(texts(a), texts(b)) && hasSameItems(Object.values(before), Object.values(after))
  );
}

function Section(piece: Omit<MarkdownPiece, "offset">) {
  const clobberPrefix = useId();
  const options = useMemo(
    () => ({
      remarkRehypeOptions: { clobberPrefix },
      rehypePlugins: REHYPE_PLUGINS,
      components: COMPONENTS,
      urlTransform: citationUrlTransform,
    }),
    [clobberPrefix],
  );
  return <DrawnMarkdown {...piece} options={options} />;
}
