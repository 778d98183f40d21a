/*
 * Lays out the window as a gate around the workbench, with the toasts and the two dialogs mounted
 * outside that gate. The workbench reads the selected agent's id from a store: without one it
 * draws the start pane, with one that job's panes. The sidebar's width and collapse state come
 * from hooks in the workbench and reach the panes only as a header inset and a token string.
 */
import { Inbox } from "@kyr/agent-ui/inbox/inbox.tsx";
import { Sidebar } from "@kyr/agent-ui/layout/sidebar.tsx";
import { useSidebarCollapse, useSidebarWidth } from "@kyr/agent-ui/layout/sidebar-size.ts";
import { SidebarToolbar, sidebarToolbarInset } from "@kyr/agent-ui/layout/sidebar-toolbar.tsx";
import { memo } from "react";
import { NoticeDialog, SidebarAccount, WindowGate } from "../account/account-screens.tsx";
import { DiskConflictQuestion } from "../canvas/canvas-panel.tsx";
import { listedAgents, requestDelete } from "../jobs/job-deletion.ts";
import { selectAgent, startNewJob } from "../jobs/navigation.ts";
import { areAgentsListed, inboxItems } from "../shared/jobs.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { useStore } from "../shared/store.ts";
import { JobPanes } from "./job-panes.tsx";
import { StartPane } from "./start-pane.tsx";
import { WindowToasts } from "./window-toasts.tsx";

/** The whole main window, with its toasts and dialogs. */
export function MainLayout() {
  return (
    // Only what a person may want to copy can be selected, so that Ctrl+A marks no buttons.
    <div className="flex h-screen select-none flex-col overflow-clip">
      <WindowGate>
        <Workbench />
      </WindowGate>
      <WindowToasts />
      <NoticeDialog />
      <DiskConflictQuestion />
    </div>
  );
}

/** The sidebar and the main area beside it. */
function Workbench() {
  // A page without the kyrChrome global counts as having no inline title bar.
  const inlineTitleBar = globalThis.kyrChrome?.inlineTitleBar === true;
  const { collapsed, toggle } = useSidebarCollapse();
  const { width, setWidth } = useSidebarWidth();
  const agentId = useStore(selectedAgentId);
  const sidebar = { collapsed, inlineTitleBar, onNewJob: startNewJob };
  // The inset is set only while the sidebar is collapsed. Undefined leaves the header its normal
  // padding and tells it that no toolbar covers its corner.
  const header = {
    inlineTitleBar,
    leadingInset: collapsed ? sidebarToolbarInset(inlineTitleBar) : undefined,
  };
  // Collapsing a sidebar of width 260 turns the token from "false:260" into "true:260", so a
  // change of either value gives JobPanes a new string.
  return (
    <div className="relative flex min-h-0 flex-1">
      <Sidebar {...sidebar} width={width} onResize={setWidth} footer={<SidebarAccount />}>
        {useStore(areAgentsListed) && <JobList />}
      </Sidebar>
      <SidebarToolbar {...sidebar} onToggle={toggle} />
      <main className="flex min-w-0 flex-1">
        {agentId === undefined ? (
          <StartPane {...header} />
        ) : (
          <JobPanes {...header} agentId={agentId} sidebarToken={`${collapsed}:${width}`} />
        )}
      </main>
    </div>
  );
}

/**
 * It takes no props, so memo spares the list a render when Workbench renders again, as after a
 * change of the sidebar's width. Its own three stores still update it.
 */
const JobList = memo(function JobList() {
  return (
    <Inbox
      agents={useStore(listedAgents)}
      items={useStore(inboxItems)}
      selectedId={useStore(selectedAgentId)}
      onSelect={selectAgent}
      onDelete={requestDelete}
    />
  );
});
