import { type ReactNode, useEffect, useMemo, useRef, useState } from "react";

/**
 * Markdown takes seconds for each megabyte to render, so a long text is rendered in sections, each when
 * it is scrolled near. Link definitions and footnotes then reach only as far as their section.
 */

/** The longest text that is rendered in one piece, in UTF-16 code units. */
const WHOLE_TEXT_LENGTH = 200_000;

/** A section ends between two blocks once it has this length. */
const SECTION_LENGTH = 20_000;

/** A block that is longer than this is cut. */
const MAX_SECTION_LENGTH = 100_000;

/** Code fences, and the starts of unindented blocks after a blank line. */
const LANDMARK = /^ {0,3}(`{3,}|~{3,})|(?<=\n\n)(?=\S)/gm;

/** Cuts a long text into sections, between blocks and outside of code fences where it can. */
export function splitSections(text: string): string[] {
  if (text.length <= WHOLE_TEXT_LENGTH) return [text];
  const sections: string[] = [];
  let start = 0;
  const cutAt = (end: number) => {
    for (; start < end; start += sections.at(-1)!.length) {
      sections.push(text.slice(start, Math.min(end, start + MAX_SECTION_LENGTH)));
    }
  };
  let openFence: string | undefined;
  for (const { index, 1: fence } of text.matchAll(LANDMARK)) {
    if (!openFence && index - start >= SECTION_LENGTH) cutAt(index);
    if (!openFence) openFence = fence;
    else if (fence?.startsWith(openFence)) openFence = undefined;
  }
  cutAt(text.length);
  return sections;
}

interface PreviewSectionsProps {
  readonly text: string;
  readonly render: (section: string) => ReactNode;
}

/** Renders a short text at once, and a long one as the person scrolls through it. */
export function PreviewSections({ text, render }: PreviewSectionsProps) {
  const [first = "", ...later] = useMemo(() => splitSections(text), [text]);
  return (
    <>
      {render(first)}
      {later.map((section, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a section is known by its place alone
        <LazySection key={index} text={section} render={render} />
      ))}
    </>
  );
}

function LazySection({ text, render }: PreviewSectionsProps) {
  const placeholder = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    const observer = new IntersectionObserver((changes) => {
      if (changes.some(({ isIntersecting }) => isIntersecting)) setNear(true);
    });
    if (placeholder.current) observer.observe(placeholder.current);
    return () => observer.disconnect();
  }, []);
  return isNear ? render(text) : <div ref={placeholder} className="h-[4000px]" />;
}
