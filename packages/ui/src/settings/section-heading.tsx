import type { ReactNode } from "react";

/** The classes of a bordered box whose children are separated by rules. */
export const BOX = "divide-y rounded-lg border bg-card text-card-foreground";

/** The classes of the muted text that explains a heading, a row or a control. */
export const HINT = "text-[13px] text-muted-foreground leading-5";

/** The top heading of a pane, with an optional paragraph under it. */
export function SectionHeading({ title, children }: { title: string; children?: ReactNode }) {
  return (
    <div className="flex flex-col gap-1.5">
      <h1 className="font-semibold text-xl tracking-tight">{title}</h1>
      {children && <p className="text-muted-foreground leading-relaxed">{children}</p>}
    </div>
  );
}

/** A part of a pane under a heading of its own. */
export function Subsection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-2.5">
      <h2 className="font-semibold">{title}</h2>
      {children}
    </div>
  );
}

interface RowProps {
  label: ReactNode;
  description?: ReactNode;
  /** Lets the row's control name the description as its own. */
  descriptionId?: string;
  /** The control at the row's end. */
  children?: ReactNode;
}

/** One row of a box. */
export function Row({ label, description, descriptionId, children }: RowProps) {
  return (
    <div className="flex items-center justify-between gap-6 px-4 py-3.5">
      <div className="flex min-w-0 flex-col gap-0.5">
        <div className="font-medium">{label}</div>
        {description && (
          <div id={descriptionId} className={`wrap-anywhere ${HINT}`}>
            {description}
          </div>
        )}
      </div>
      {children && <div className="flex shrink-0 items-center gap-2">{children}</div>}
    </div>
  );
}
