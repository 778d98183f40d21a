/*
 * Shows an agent's steps as one foldable block. While folded, the header condenses all parts into
 * a headline, a status dot and a count; once opened, it gives way to one row per step, and each
 * row can unfold its full text or payloads. Both levels keep their open state locally and mount
 * their content only while open, so folding the block also forgets which rows were expanded.
 * Thinking and tool calls share the same rows and differ by `kind`.
 */
import { missingToolError } from "@kyr/agent-protocol/errors.ts";
import { useId, useState } from "react";
import { Glyph } from "../../components/glyph.tsx";
import { KEYBOARD_SCROLLABLE } from "../../lib/keyboard-scrollable.ts";
import { LongText } from "../../lib/long-text.tsx";
import { formatToolPayload } from "./tool-payload.ts";
import { summarizeToolCall, summaryLine, tallyToolCalls } from "./tool-summary.ts";
import type { ActivityPart } from "./transcript-blocks.ts";

type ToolCall = Extract<ActivityPart, { kind: "tool-call" }>;

interface ActivityGroupProps {
  readonly parts: readonly ActivityPart[];
  /** The group is the last block of a job that is still working. */
  readonly live?: boolean;
}

/**
 * Shared by failed calls and by thinking, which has no status.
 */
const HOLLOW_DOT = "border border-muted-foreground";

/**
 * Keyed by the status type, so a new status fails type checking until it has a look.
 */
const TOOL_STATUS_DOT: Record<ToolCall["status"], string> = {
  running: "bg-muted-foreground motion-safe:animate-pulse",
  ok: "bg-success",
  error: HOLLOW_DOT,
};

const ROW =
  "relative flex w-full min-w-0 cursor-pointer items-center gap-2 text-left outline-ring -outline-offset-2 transition-colors hover:bg-foreground/4 focus-visible:outline-2";

/** A run of the agent's steps, folded into one line that opens to a row for each step. */
export function ActivityGroup({ parts, live = false }: ActivityGroupProps) {
  const [open, setOpen] = useState(false);
  // The button refers to this id only while open, because the body is not in the page otherwise.
  const bodyId = useId();
  // The folded header reads the last part without checking that there is one.
  if (parts.length === 0) throw new Error("ActivityGroup requires at least one part");
  const look = open ? "border-border/70 bg-muted/40" : "border-dashed bg-muted/15";
  return (
    <div data-testid="activity-block" className={`rounded-lg border text-[13px] leading-5 ${look}`}>
      <button
        type="button"
        aria-expanded={open}
        aria-controls={open ? bodyId : undefined}
        className={`${ROW} h-8 rounded-[7px] px-2.5`}
        onClick={() => setOpen(!open)}
      >
        <Chevron testId="activity-block-chevron" size={14} isOpen={open} />
        {open ? (
          <span className="text-muted-foreground">{stepLabel(parts.length)}</span>
        ) : (
          <FoldedHeader parts={parts} live={live} />
        )}
      </button>
      {open && <ActivityRows id={bodyId} parts={parts} />}
    </div>
  );
}

function FoldedHeader({ parts, live }: Required<ActivityGroupProps>) {
  const latest = parts.at(-1)!;
  const calls = parts.filter((part) => part.kind === "tool-call");
  // `live` covers the moments between two calls, when no call is running but the job still is.
  const running = live || calls.some(({ status }) => status === "running");
  // Empty when there is neither a tally nor a thought to show. The header then describes the
  // latest step instead.
  const text = headline(parts, running);
  const tone = running ? "motion-safe:animate-pulse" : "text-muted-foreground";
  return (
    <>
      <StatusDot look={running ? TOOL_STATUS_DOT.running : activityDot(latest)} />
      {text ? (
        <>
          <span data-testid="activity-headline" title={text} className={`truncate ${tone}`}>
            {text}
          </span>
          {running ? (
            <span className="sr-only">running</span>
          ) : (
            <ToolCallScreenReaderText call={calls.at(-1)} />
          )}
        </>
      ) : (
        <StepSummary part={latest} />
      )}
      <span className="ml-auto shrink-0 pl-2 text-[11px] text-muted-foreground tabular-nums">
        {stepLabel(parts.length)}
      </span>
    </>
  );
}

/** What the agent is thinking about while it runs, and what it has done afterwards. */
function headline(parts: readonly ActivityPart[], running: boolean): string {
  // Only calls that succeeded are tallied; failed and running ones are left out.
  const done = parts.flatMap((part) =>
    part.kind === "tool-call" && part.status === "ok" ? [part.toolName] : [],
  );
  // With one thought and two successful calls, the headline is the thought while running and the
  // tally of both calls afterwards. If no call succeeded, the thought stays.
  if (!running && done.length > 0) return tallyToolCalls(done);
  // An empty summary is falsy, so the search passes over tool calls and thoughts without a summary
  // line.
  const thought = parts.findLast(summaryOf);
  return thought ? summaryOf(thought) : "";
}

/**
 * Returns an empty string for tool calls, which lets the searches here use it directly as their
 * condition.
 */
function summaryOf(part: ActivityPart): string {
  return part.kind === "thinking" ? summaryLine(part.text) : "";
}

function stepLabel(count: number): string {
  return count === 1 ? "1 step" : `${count} steps`;
}

function ActivityRows({
  id,
  parts,
}: {
  readonly id: string;
  readonly parts: readonly ActivityPart[];
}) {
  // Calls after the first summarized thought are indented under it. For a call, a thought and a
  // call this is 1, so only the last is nested. Without such a thought it is -1 and nothing is
  // nested.
  const firstSummary = parts.findIndex(summaryOf);
  return (
    <div id={id} className="px-1 pb-1">
      {parts.map((part, index) => (
        <ActivityRow
          // biome-ignore lint/suspicious/noArrayIndexKey: steps are only ever appended
          key={index}
          part={part}
          nested={part.kind === "tool-call" && firstSummary >= 0 && index > firstSummary}
        />
      ))}
    </div>
  );
}

function ActivityRow({ part, nested }: { readonly part: ActivityPart; readonly nested: boolean }) {
  // Belongs to the row's position, so it survives new steps being added at the end.
  const [expanded, setExpanded] = useState(false);
  const detailId = useId();
  return (
    <div className={nested ? "pl-4" : undefined}>
      <button
        type="button"
        data-testid="activity-row"
        aria-expanded={expanded}
        aria-controls={expanded ? detailId : undefined}
        className={`${ROW} h-7 rounded-md px-2`}
        onClick={() => setExpanded(!expanded)}
      >
        <Chevron testId="activity-row-chevron" size={12} isOpen={expanded} className="opacity-75" />
        <StatusDot testId="activity-row-status" look={activityDot(part)} />
        <StepSummary part={part} expanded={expanded} />
      </button>
      {expanded && (
        <div id={detailId} className="flex flex-col gap-1.5 pt-0.5 pr-2 pb-2 pl-10">
          <ActivityRowDetail part={part} />
        </div>
      )}
    </div>
  );
}

function StepSummary({
  part,
  expanded,
}: {
  readonly part: ActivityPart;
  readonly expanded?: boolean;
}) {
  if (part.kind === "thinking") {
    // An expanded row shows the whole thought below, so its line falls back to "Thinking" instead
    // of repeating it. A thought without a summary line gets the same label.
    const summary = expanded ? "" : summaryLine(part.text);
    if (!summary) return <span className="text-muted-foreground">Thinking</span>;
    return (
      <span title={summary} className="truncate">
        {summary}
      </span>
    );
  }
  // A call whose result is exactly the missing-tool error for its own name is labelled "No such
  // tool", with the name as detail. Any other call, including one without a result yet, is
  // summarized from its arguments.
  const { toolName, args, result } = part;
  // Its name would read as something that was done.
  const { verb, detail } =
    result === missingToolError(toolName)
      ? { verb: "No such tool", detail: toolName }
      : summarizeToolCall(toolName, args);
  // The verb doesn't shrink but is capped at two thirds of the width, so a long detail is cut
  // first.
  return (
    <>
      <span className="max-w-2/3 shrink-0 truncate text-muted-foreground">{verb}</span>
      {detail && (
        <span title={detail} className="truncate font-mono text-xs">
          {detail}
        </span>
      )}
      <ToolCallScreenReaderText call={part} />
    </>
  );
}

/**
 * Gives the tool's name and status as text, since the dot is hidden from screen readers. The
 * folded header passes undefined when the group has no calls.
 */
function ToolCallScreenReaderText({ call }: { readonly call: ToolCall | undefined }) {
  if (!call) return null;
  return (
    <>
      <span className="sr-only">{call.toolName}</span>
      <span className="sr-only">{call.status}</span>
    </>
  );
}

function ActivityRowDetail({ part }: { readonly part: ActivityPart }) {
  if (part.kind === "thinking") {
    return (
      <p className="wrap-anywhere whitespace-pre-wrap text-muted-foreground text-xs italic leading-normal">
        <LongText text={part.text} />
      </p>
    );
  }
  // Arguments come before the result. Only an undefined result is left out; null is still shown.
  return (
    <>
      <ToolPayload value={part.args} />
      {part.result !== undefined && <ToolPayload value={part.result} />}
    </>
  );
}

/**
 * A long payload scrolls within its own box, so it needs the keyboard props as well.
 */
function ToolPayload({ value }: { readonly value: unknown }) {
  return (
    <pre
      {...KEYBOARD_SCROLLABLE}
      className="wrap-anywhere max-h-60 overflow-y-auto whitespace-pre-wrap rounded-md border bg-background px-2.5 py-2 font-mono text-[11px] text-text-secondary leading-normal outline-ring focus-visible:outline-2"
    >
      <LongText text={formatToolPayload(value)} />
    </pre>
  );
}

/**
 * A failed call and a thought look alike here; the row's text tells them apart.
 */
function activityDot(part: ActivityPart): string {
  return part.kind === "tool-call" ? TOOL_STATUS_DOT[part.status] : HOLLOW_DOT;
}

function StatusDot({ look, testId }: { readonly look: string; readonly testId?: string }) {
  return (
    <span aria-hidden data-testid={testId} className={`size-1.5 shrink-0 rounded-full ${look}`} />
  );
}

interface ChevronProps {
  readonly testId: string;
  readonly size: number;
  readonly isOpen: boolean;
  readonly className?: string;
}

/**
 * The path points right, and the quarter turn makes it point down when open.
 */
function Chevron({ testId, size, isOpen, className = "" }: ChevronProps) {
  const turn = isOpen ? "rotate-90" : "";
  return (
    <Glyph
      testId={testId}
      size={size}
      className={`text-muted-foreground transition-transform ${turn} ${className}`}
    >
      <path d="m9 6 6 6-6 6" strokeWidth={2} />
    </Glyph>
  );
}
