import { usePaneSplit } from "@kyr/agent-ui/layout/pane-split.ts";
import { EDGE_HANDLE_CLASSES } from "@kyr/agent-ui/layout/resize-handle.tsx";
import { chatDocked } from "../chat/chat-presentation.ts";
import { useStore } from "../shared/store.ts";
import { CanvasPane, canvasPaneSize } from "./canvas-pane.tsx";
import { ChatPane } from "./chat-pane.tsx";
import type { HeaderSurroundings } from "./pane-header.tsx";

interface JobPanesProps extends HeaderSurroundings {
  agentId: string;
  /** Changes whenever the sidebar moves the panes. */
  sidebarToken: string;
}

/** The chat and the canvas of the selected job, side by side. */
export function JobPanes({ agentId, sidebarToken, ...header }: JobPanesProps) {
  const { chatMaxWidth, documentMaxWidth, dragging, separatorProps } = usePaneSplit();
  const docked = useStore(chatDocked);
  const isSplit = useStore(canvasPaneSize) === "full" && docked;
  const splitStyle = (maxWidth: string) =>
    isSplit ? { maxWidth, transition: dragging ? "none" : undefined } : undefined;
  const handle = (
    // A viewer view covers the pane itself, so part of the handle lies beyond the edge.
    <div
      {...separatorProps}
      data-dragging={dragging || undefined}
      className={`${EDGE_HANDLE_CLASSES} -left-1`}
    />
  );
  return (
    <>
      <ChatPane {...header} agentId={agentId} splitStyle={splitStyle(chatMaxWidth)} />
      {!docked && <h1 className="sr-only">Documents</h1>}
      <CanvasPane
        style={docked ? splitStyle(documentMaxWidth) : { paddingLeft: header.leadingInset }}
        splitHandle={isSplit && handle}
        sidebarToken={sidebarToken}
      />
    </>
  );
}
