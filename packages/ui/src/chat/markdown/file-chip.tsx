import type { FileIconKind } from "@kyr/agent-protocol/documents.ts";
import { type ReactNode, useContext } from "react";
import { ExternalDocumentLinkContext, ExternalLinkContext } from "./citation-contexts.ts";
import {
  chipTitle,
  dispatchExternalLink,
  externalFileViewerKind,
  fileLinkIconKind,
  isNonlocalExternalFileTarget,
} from "./file-links.ts";

/** The shape of a file chip, without its colours. */
export const FILE_CHIP_LAYOUT =
  "inline-flex max-w-[min(100%,24rem)] items-center gap-1.5 rounded-md border px-1.5 py-px text-left align-middle text-[0.875em] leading-snug";

interface FileChipProps {
  /** Decides the icon. */
  readonly path: string;
  readonly label: string;
  readonly title: string;
  /** The accessible name. */
  readonly name: string;
  /** What a click opens: a workspace document ("true"), another file in the app, or another app. */
  readonly link: "true" | "document" | "external";
  readonly onClick: () => void;
}

/** A link to a whole file, drawn as a small box with the icon of the file's kind. */
export function FileChip({ path, label, title, name, link, onClick }: FileChipProps) {
  return (
    <button
      type="button"
      title={title}
      aria-label={name}
      data-file-link={link}
      data-file-kind={fileLinkIconKind(path)}
      onClick={onClick}
      className={`${FILE_CHIP_LAYOUT} cursor-pointer border-foreground/12 bg-foreground/4 font-medium outline-none ring-ring transition-colors hover:border-brand/40 hover:bg-brand-tint focus-visible:border-brand/40 focus-visible:bg-brand-tint focus-visible:ring-2`}
    >
      <FileLinkGlyph path={path} />
      <span className="truncate">{label}</span>
    </button>
  );
}

interface ExternalFileChipProps {
  readonly target: string;
  readonly label: string;
  /** Shown where the file can't be opened from here. */
  readonly children: ReactNode;
}

/** A link to a file of this machine. It opens in the app where a viewer can show it. */
export function ExternalFileChip({ target, label, children }: ExternalFileChipProps) {
  const openDocument = useContext(ExternalDocumentLinkContext);
  const openLink = useContext(ExternalLinkContext);
  const opensInApp = openDocument !== undefined && externalFileViewerKind(target) !== "none";
  const open = opensInApp ? openDocument : openLink;
  if (!open || isNonlocalExternalFileTarget(target)) return children;
  return (
    <FileChip
      path={target}
      label={label || target}
      title={chipTitle(label, target)}
      name={`Open ${label || target} ${opensInApp ? "in Tessary" : "with its default app"}`}
      link={opensInApp ? "document" : "external"}
      onClick={() => void dispatchExternalLink(open, target)}
    />
  );
}

const PAGE =
  "M10 1.75H5.25A1.25 1.25 0 0 0 4 3v12.25a1.25 1.25 0 0 0 1.25 1.25h7a1.25 1.25 0 0 0 1.25-1.25v-10zM10 1.75v3.5h3.5";

const GLYPHS: Record<FileIconKind, { tone: string; drawing: ReactNode }> = {
  image: {
    tone: "text-emerald-500/80",
    drawing: (
      <g strokeWidth={1.4}>
        <rect x={2.25} y={3} width={13.5} height={12} rx={2} />
        <circle cx={6} cy={7} r={1.25} />
        <path d="M4 13 7.2 9.8 9.4 11.8 11 10.3 14 13" />
      </g>
    ),
  },
  pdf: {
    tone: "text-red-500/90",
    drawing: <path d={`${PAGE}M6.25 9h5.5M6.25 11.25h4M6.25 13.5h5.5`} />,
  },
  word: {
    tone: "text-blue-500/90",
    drawing: <path d={`${PAGE}M6.1 9 7.15 13 8.75 10 10.35 13 11.4 9`} />,
  },
  markdown: {
    tone: "text-violet-500/90",
    drawing: <path d={`${PAGE}M6 12V9L7.5 10.7 9 9v3M10.2 10.5h1.6M11 9.7v1.6`} />,
  },
  text: {
    tone: "text-cyan-500/80",
    drawing: <path d={`${PAGE}M7.25 9.25l-1.5 1.5 1.5 1.5M10.75 9.25l1.5 1.5-1.5 1.5`} />,
  },
  generic: { tone: "text-muted-foreground", drawing: <path d={PAGE} /> },
};

/** The icon of a file's kind. */
export function FileLinkGlyph({ path }: { readonly path: string }) {
  const kind = fileLinkIconKind(path);
  return (
    <svg
      aria-hidden="true"
      data-file-icon={kind}
      className={`size-3.5 shrink-0 ${GLYPHS[kind].tone}`}
      viewBox="0 0 18 18"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.35}
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      {GLYPHS[kind].drawing}
    </svg>
  );
}
