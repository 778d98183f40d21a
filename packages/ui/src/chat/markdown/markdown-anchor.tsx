/*
 * Decides how a link in a chat text is drawn. citationUrlTransform settles the target first, and
 * MarkdownAnchor then tries it as a citation, an external file, an external protocol and a
 * fragment of the page, in that order. A kind that MarkdownAnchor handles therefore has to pass
 * the transform unchanged. Contexts from the surrounding text supply the offsets, the checks and
 * the click handlers.
 */
import { isExternalFileLinkTarget } from "@kyr/desktop-protocol/external-links.ts";
import {
  isExternalProtocolLinkTarget,
  normalizeExternalProtocolLinkTarget,
} from "@kyr/node-kit/external-addresses.ts";
import { type ComponentProps, isValidElement, type ReactNode, useContext, useMemo } from "react";
import { defaultUrlTransform, type ExtraProps } from "react-markdown";
import { claimAt } from "./citation-claims.ts";
import {
  CitationChecksContext,
  CitationClickContext,
  type CitationClickHandler,
  CitationIdentityContext,
  ExternalLinkContext,
  SectionOffsetContext,
} from "./citation-contexts.ts";
import { citationIdOf } from "./citation-id.ts";
import { CitationMark, CitationOutline } from "./citation-mark.tsx";
import { type CitedPlace, citedPlaceOf, isCitationHref } from "./cited-place.ts";
import { ExternalFileChip } from "./file-chip.tsx";
import { dispatchExternalLink } from "./file-links.ts";

/** Keeps the link targets that the chat handles itself, and sanitises all others. */
export function citationUrlTransform(url: string): string {
  // The parser escapes the backslashes of a drive path, which would then read as a URL scheme.
  if (/^[a-z]:%5C/i.test(url)) return url.replaceAll("%5C", "\\");
  const isHandled =
    isCitationHref(url) || isExternalFileLinkTarget(url) || isExternalProtocolLinkTarget(url);
  return isHandled ? url : defaultUrlTransform(url);
}

/**
 * Renders a link according to its kind of target. A link that the chat can't open is plain text.
 */
export function MarkdownAnchor({
  node,
  href = "",
  children,
  ...attributes
}: ComponentProps<"a"> & ExtraProps) {
  const openLink = useContext(ExternalLinkContext);
  const place = useMemo(() => citedPlaceOf(href), [href]);
  const sectionOffset = useContext(SectionOffsetContext);
  if (place) {
    // The parser counts from the start of its section, so a link at 12 in a section that begins at
    // 300 gets the offset 312. A missing position stays undefined, because 0 is a real offset.
    const start = node?.position?.start.offset;
    const offset = start === undefined ? undefined : sectionOffset + start;
    return <Citation {...place} label={textOf(children)} offset={offset} />;
  }
  if (isExternalFileLinkTarget(href)) {
    return (
      <ExternalFileChip target={href} label={textOf(children)}>
        {children}
      </ExternalFileChip>
    );
  }
  // Without a handler in the context, such a link falls through to the plain text below.
  if (openLink && isExternalProtocolLinkTarget(href)) {
    return (
      <a
        {...attributes}
        href={href}
        data-external-link="true"
        onClick={(event) => {
          event.preventDefault();
          void dispatchExternalLink(openLink, normalizeExternalProtocolLinkTarget(href));
        }}
      >
        {children}
      </a>
    );
  }
  // An empty href, which is also the default for a missing one, ends here too.
  if (!href.startsWith("#")) return children;
  return (
    <a {...attributes} href={href}>
      {children}
    </a>
  );
}

interface CitationProps extends CitedPlace {
  readonly label: string;
  readonly offset: number | undefined;
}

function Citation({ item, namesALocation, label, offset }: CitationProps) {
  // TextPart adds the source once streaming has ended. The offset counts in that same text, so the
  // two fit together in claimAt.
  const { source } = useContext(CitationChecksContext);
  const identity = useContext(CitationIdentityContext);
  const onCitationClick = useContext(CitationClickContext);
  // A claim is needed for grading only, which waits for the whole text.
  const claim = useMemo(
    () => (item.block && source ? claimAt(source, offset, { marksCut: true }) : undefined),
    [item, source, offset],
  );
  const clickCitation: CitationClickHandler = (target, docPath) => {
    // Without an identity or an offset no id can be formed, and the click is passed on with its
    // target as it is.
    if (!identity || offset === undefined) return onCitationClick?.(target, docPath);
    const citationId = citationIdOf(identity.messageId, identity.partIndex, offset);
    onCitationClick?.({ ...target, citationId }, docPath);
  };
  return (
    <CitationOutline offset={offset}>
      <CitationMark
        label={label}
        item={item}
        namesALocation={namesALocation}
        claim={claim}
        onCitationClick={clickCitation}
      />
    </CitationOutline>
  );
}

/**
 * Joins the text of nested elements, so "See " followed by an emphasised "page" gives "See page".
 * Null, undefined and booleans give an empty string.
 */
function textOf(children: ReactNode): string {
  if (typeof children === "string" || typeof children === "number") return String(children);
  if (Array.isArray(children)) return children.map(textOf).join("");
  return isValidElement<{ children?: ReactNode }>(children) ? textOf(children.props.children) : "";
}
