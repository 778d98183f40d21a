import { type ReactNode, useDeferredValue, useMemo, useState } from "react";
import {
  type MarkdownPiece,
  markdownSections,
  stretchesOf,
} from "../../chat/markdown/markdown-sections.ts";
import { DrawnStretch, UndrawnStretch } from "../../lib/prose-stretch.tsx";

/**
 * In characters. A longer text is rendered only where it is scrolled to, because Markdown takes seconds for
 * each megabyte. Its link definitions and footnotes reach only as far as the section in which they stand.
 */
const LONGEST_WHOLE = 200_000;

/** In characters. A section for each paragraph of such a text would make hundreds of thousands. */
const SHORTEST_OF_LONG = 1000;

interface PreviewSectionsProps {
  readonly text: string;
  readonly render: (section: MarkdownPiece) => ReactNode;
}

/** Renders the beginning of a text at once, and the rest stretch by stretch. */
export function PreviewSections({ text, render }: PreviewSectionsProps) {
  // A changed text can be long to draw anew, so the page may do other work meanwhile.
  const shown = useDeferredValue(text);
  const stretches = useMemo(() => {
    const shortest = shown.length > LONGEST_WHOLE ? SHORTEST_OF_LONG : 0;
    return stretchesOf(markdownSections(shown, LONGEST_WHOLE, shortest));
  }, [shown]);
  return stretches.map((sections, index) => (
    <Stretch
      // biome-ignore lint/suspicious/noArrayIndexKey: a stretch is known by its place alone
      key={index}
      sections={sections}
      isFirst={index === 0}
      isDrawnWhenIdle={text.length <= LONGEST_WHOLE}
      render={render}
    />
  ));
}

interface StretchProps extends Pick<PreviewSectionsProps, "render"> {
  readonly sections: readonly MarkdownPiece[];
  readonly isFirst: boolean;
  readonly isDrawnWhenIdle: boolean;
}

function Stretch({ sections, isFirst, isDrawnWhenIdle, render }: StretchProps) {
  const [isDrawn, setDrawn] = useState(isFirst);
  if (isDrawn) return <DrawnStretch>{sections.map(render)}</DrawnStretch>;
  const length = sections.reduce((sum, { text }) => sum + text.length, 0);
  return <UndrawnStretch {...{ length, isDrawnWhenIdle }} onDraw={() => setDrawn(true)} />;
}
