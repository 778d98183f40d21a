import { BrandMark } from "@kyr/agent-ui/components/brand-mark.tsx";
import { DRAG, NO_DRAG } from "@kyr/agent-ui/layout/title-bar.ts";
import { FolderIcon } from "@kyr/icons/icons-24.tsx";
import type { ReactNode } from "react";
import type { JobLocation } from "../shared/screens.ts";

/** The state of the window's top left corner, which the first pane's header makes room for. */
export interface HeaderSurroundings {
  /** The page draws the title bar, so the header moves the window. */
  inlineTitleBar: boolean;
  /** The width in pixels that the collapsed sidebar's toolbar takes. */
  leadingInset?: number;
}

/** The row at the top of a pane. Without children it shows the app's mark and name. */
export function PaneHeader(props: HeaderSurroundings & { children?: ReactNode }) {
  const { inlineTitleBar, leadingInset, children } = props;
  return (
    <header
      className="motion-pane relative flex h-13 shrink-0 items-center gap-2.5 border-b px-4"
      style={{ paddingLeft: leadingInset, ...(inlineTitleBar && DRAG) }}
    >
      {inlineTitleBar && leadingInset !== undefined && (
        <div className="absolute inset-y-0 left-0" style={{ width: leadingInset, ...NO_DRAG }} />
      )}
      {children ?? (
        <>
          <BrandMark className="size-6" />
          <JobHeading title="Tessary" />
        </>
      )}
    </header>
  );
}

/** A header's title, and where the job works. */
export function JobHeading({ title, location }: { title: string; location?: JobLocation }) {
  return (
    <>
      {title && <h1 className="truncate font-medium text-sm">{title}</h1>}
      {location && (
        <span
          data-testid="job-location"
          title={location.fullPath}
          className="flex h-6 max-w-2/5 shrink-0 items-center gap-1.5 rounded-full bg-muted px-2.5 text-muted-foreground text-xs"
        >
          <FilesGlyph />
          <span className="truncate">{location.label}</span>
        </span>
      )}
    </>
  );
}

function FilesGlyph() {
  return <FolderIcon size={16} aria-hidden className="shrink-0" />;
}
