import type { DocumentIndexReport } from "@kyr/agent-protocol/live-document.ts";
import { SpinnerGlyph } from "./spinner-glyph.tsx";

/** How many of the documents that could not be prepared are named. */
const MOST_NAMES = 3;

interface PreparationProps {
  report?: Omit<DocumentIndexReport, "needsParse">;
}

/** The line under the desk that follows the preparation of local text, and stays after failures. */
export function PreparationSummary({ report }: PreparationProps) {
  if (!report) return null;
  const outstanding = report.queued + report.preparing;
  if (outstanding === 0 && report.failed === 0) return null;
  const done = report.ready + report.failed;
  const total = outstanding + done;
  return (
    <div role="status" className="shrink-0 pt-3 text-muted-foreground text-xs tabular-nums">
      {outstanding === 0 ? (
        <>
          <p>Local text could not be prepared for {documents(report.failed)}</p>
          <p className="wrap-anywhere">{consequenceOf(report.entries)}</p>
        </>
      ) : (
        <>
          <p>
            Preparing local text · {done + 1} of {total} documents…
          </p>
          <div className="mt-1.5 h-1 overflow-hidden rounded-full bg-muted">
            <div
              className="h-full rounded-full bg-brand-line duration-300 motion-safe:transition-[width]"
              style={{ width: `${Math.round((done / total) * 100)}%` }}
            />
          </div>
        </>
      )}
    </div>
  );
}

/** What a failed preparation means for the agent, with the first documents and why each failed. */
function consequenceOf(entries: DocumentIndexReport["entries"]): string {
  const failed = entries.filter(({ status }) => status === "failed");
  const names = failed
    .slice(0, MOST_NAMES)
    .map(({ path, error }) => (error ? `${path} (${error})` : path));
  const others = failed.length - names.length;
  const list = [...names, ...(others > 0 ? [`${others} more`] : [])].join(", ");
  return `The agent can't search ${failed.length === 1 ? "it" : "them"}: ${list}`;
}

/** A ring on the top right corner of its positioned host, while documents are being prepared. */
export function PreparationRing({ report }: PreparationProps) {
  const outstanding = report ? report.queued + report.preparing : 0;
  if (outstanding === 0) return null;
  const label = `Preparing local text for ${documents(outstanding)}`;
  return (
    <span
      role="status"
      aria-label={label}
      title={`${label} · no credits used`}
      className="pointer-events-none absolute -top-1 -right-1 rounded-full bg-background"
    >
      <SpinnerGlyph />
    </span>
  );
}

function documents(count: number): string {
  return `${count} ${count === 1 ? "document" : "documents"}`;
}
