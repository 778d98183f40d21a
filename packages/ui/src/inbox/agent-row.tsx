/*
 * Renders one entry of the job list: a button that selects the job and, laid over its right end, a
 * second one that deletes it. Tooltip, title weight and background are derived from the job's
 * record on each render, while the status glyph and its unread ring come from a helper below. The
 * row holds no state, and both actions leave it through callbacks with the job's id. A delete made
 * by keyboard first moves the focus to a neighbouring row and only then tells the host.
 */
import type { AgentDescriptor, InboxItem } from "@kyr/desktop-protocol/records.ts";
import { CloseIcon } from "@kyr/icons/icons-24.tsx";
import { memo, type ReactNode } from "react";
import { SpinnerGlyph } from "../files/spinner-glyph.tsx";
import { stateLabel } from "./inbox-model.ts";

interface AgentRowProps {
  agent: AgentDescriptor;
  /** The job's own inbox items. */
  items?: readonly InboxItem[];
  selected: boolean;
  onSelect: (agentId: string) => void;
  onDelete: (agentId: string) => void;
}

/** One job of the inbox: a button that opens it, and one that deletes it. */
export const AgentRow = memo(function AgentRow(props: AgentRowProps) {
  const { agent, items, selected, onSelect, onDelete } = props;
  const isGone = agent.status === "disappeared";
  // Takes the first item whose detail is not empty, in the order given. Items of a job that is not
  // in error are ignored, so a pending question never shows up as a failure.
  const failure = agent.state === "error" ? items?.find(({ detail }) => detail)?.detail : undefined;
  // A missing folder outranks a failure. With neither, this is undefined and the list item gets no
  // title attribute.
  const reason = isGone ? `Its folder is missing: ${agent.workspaceRoot}` : failure;
  const background = selected
    ? "bg-background dark:bg-accent"
    : "enabled:group-hover/row:bg-accent";
  // Applied only while the folder exists; a job whose folder is gone gets the muted colour and
  // neither weight.
  const weight = agent.seen ? "font-medium" : "font-semibold";
  return (
    <li className="group/row relative" title={reason}>
      <button
        type="button"
        disabled={isGone}
        aria-current={selected || undefined}
        onClick={() => onSelect(agent.id)}
        className={`relative flex h-8 w-full items-center gap-2 rounded-md pr-1.5 pl-2.5 text-left text-[13px] outline-ring -outline-offset-2 transition-colors focus-visible:outline-2 enabled:cursor-pointer ${background}`}
      >
        {selected && (
          <span className="absolute inset-y-1.5 left-0 w-0.5 rounded-full bg-brand-line" />
        )}
        <span className={`min-w-0 flex-1 truncate ${isGone ? "text-muted-foreground" : weight}`}>
          {agent.title}
        </span>
        <span className="transition-opacity group-hover/row:opacity-0 group-has-[[data-delete]:focus-visible]/row:opacity-0">
          <StatusIcon agent={agent} />
        </span>
      </button>
      <button
        type="button"
        data-delete
        aria-label={`Delete ${agent.title}`}
        onClick={({ detail, currentTarget }) => {
          // The next row moves up under the pointer, and would take the second click of a double click.
          if (detail > 1) return;
          // A click made by Enter or Space has a detail of 0, one by pointer 1 or more. The focus
          // must move before onDelete, while this button is still in the document and its
          // neighbours can be found.
          if (detail === 0) focusRowBeside(currentTarget);
          onDelete(agent.id);
        }}
        className="pointer-events-none absolute top-1 right-1 flex size-6 cursor-pointer items-center justify-center rounded-sm text-muted-foreground opacity-0 outline-ring transition-opacity hover:bg-foreground/10 hover:text-foreground focus-visible:opacity-100 focus-visible:outline-2 group-hover/row:pointer-events-auto group-hover/row:opacity-100"
      >
        <CloseIcon size={16} aria-hidden />
      </button>
    </li>
  );
});

/** Keeps the focus in the list when a row is deleted by keyboard. */
function focusRowBeside(deleteButton: Element): void {
  // Finds the row buttons of all bands in document order, by the delete button that directly
  // follows each. Disabled rows are left out because they can't take the focus.
  const all = [...document.querySelectorAll<HTMLElement>("button:enabled:has(+ [data-delete])")];
  const index = all.findIndex((each) => each.nextElementSibling === deleteButton);
  // With rows A, B and C, deleting B focuses C. Deleting C looks for index 3, finds nothing and
  // falls back to B. A sole row has no neighbour, so nothing is focused.
  (all[index + 1] ?? all[index - 1])?.focus();
}

/** A job's state as a glyph, inside a ring while the job is unread. */
function StatusIcon({ agent }: { agent: AgentDescriptor }) {
  // Undefined for a job with nothing to point out. An unread one then shows a dot, a read one an
  // empty box of the same size.
  const glyph = glyphOf(agent);
  const label = stateLabel(agent);
  const box = "flex size-5 items-center justify-center rounded-full";
  return (
    <span title={label} className="relative block">
      {agent.seen ? (
        <span aria-hidden className={box}>
          {glyph}
        </span>
      ) : (
        <span
          role="img"
          aria-label="unread"
          className={`${box} ring-1 ring-brand-line/30 ring-inset`}
        >
          {glyph ?? <span className="size-2 rounded-full bg-brand-line" />}
        </span>
      )}
      <span className="sr-only">{label}</span>
    </span>
  );
}

function glyphOf({ status, state }: AgentDescriptor): ReactNode {
  // Tested before the state, because a job that has disappeared can still carry one, such as
  // "needs-input".
  if (status === "disappeared") return undefined;
  const disc =
    "flex size-3.5 items-center justify-center rounded-full font-bold text-[10px] leading-none";
  switch (state) {
    case "needs-input":
      return <span className={`${disc} bg-brand text-brand-foreground`}>?</span>;
    case "error":
      return <span className={`${disc} bg-destructive text-destructive-foreground`}>!</span>;
    case "working":
      return <SpinnerGlyph />;
    default:
      return undefined;
  }
}
