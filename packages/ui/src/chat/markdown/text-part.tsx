import type { ChatPart } from "@kyr/desktop-protocol/records.ts";
import { memo, useContext, useEffect, useEffectEvent, useId, useMemo, useState } from "react";
import Markdown, { type Components } from "react-markdown";
import remarkGfm from "remark-gfm";
import { KEYBOARD_SCROLLABLE } from "../../lib/keyboard-scrollable.ts";
import { glueChipPunctuation } from "./chip-punctuation.ts";
import {
  CitationChecksContext,
  CitationFocusContext,
  PartCitationFocusContext,
  SectionOffsetContext,
} from "./citation-contexts.ts";
import { remarkJoinedText } from "./joined-text.ts";
import { citationUrlTransform, MarkdownAnchor } from "./markdown-anchor.tsx";
import { markdownSections } from "./markdown-sections.ts";
import { sourceOf } from "./streaming-markdown.ts";

/** A text of the conversation, rendered as Markdown with its citations. */
export function TextPart({ part }: { readonly part: Extract<ChatPart, { kind: "text" }> }) {
  const streaming = part.streaming === true;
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
        <Prose source={source} />
      </PartCitationFocusContext>
    </CitationChecksContext>
  );
}

/** The pause between two redraws lasts one millisecond for this many code units of text. */
const CHARS_PER_PAUSE_MS = 250;
const UNPACED_CHARS = 6000;

/** Every redraw reads the whole text, so a long one that still grows is redrawn only now and then. */
function usePacedText(text: string, streaming: boolean): string {
  const [held, setHeld] = useState<string>();
  const isPaced = streaming && text.length > UNPACED_CHARS;
  if (isPaced && held === undefined) setHeld(text);
  const catchUp = useEffectEvent(() => setHeld(text));
  const pauseMs = isPaced && held && held !== text ? held.length / CHARS_PER_PAUSE_MS : undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each redraw starts a pause of its own
  useEffect(() => {
    if (pauseMs === undefined) return;
    const timer = setTimeout(() => catchUp(), pauseMs);
    return () => clearTimeout(timer);
  }, [pauseMs, held]);
  return isPaced ? (held ?? text) : text;
}

const REMARK_PLUGINS = [remarkGfm, remarkJoinedText];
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

const Prose = memo(function Prose({ source }: { readonly source: string }) {
  return (
    <div className="markdown-prose min-w-0">
      {markdownSections(source).map(({ offset, text }) => (
        <SectionOffsetContext key={offset} value={offset}>
          <Section text={text} />
        </SectionOffsetContext>
      ))}
    </div>
  );
});

const Section = memo(function Section({ text }: { readonly text: string }) {
  const footnotePrefix = useId();
  return (
    <Markdown
      remarkPlugins={REMARK_PLUGINS}
      remarkRehypeOptions={{ clobberPrefix: footnotePrefix }}
      rehypePlugins={REHYPE_PLUGINS}
      components={COMPONENTS}
      urlTransform={citationUrlTransform}
    >
      {text}
    </Markdown>
  );
});
