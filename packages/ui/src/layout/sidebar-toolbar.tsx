import { ActionIconButton } from "@kyr/core/buttons/action-icon-button.tsx";
import { PlusIcon } from "@kyr/icons/icons-24.tsx";
import { SIDEBAR_ID } from "./sidebar-size.ts";
import { NO_DRAG } from "./title-bar.ts";

/** Two buttons, the gap between them and a margin after them. */
const TOOLBAR_WIDTH_PX = 32 + 4 + 32 + 12;

interface SidebarToolbarProps {
  collapsed: boolean;
  onToggle(): void;
  onNewJob(): void;
  inlineTitleBar?: boolean;
}

/** The buttons that stay at the window's top left, whether the sidebar is open or not. */
export function SidebarToolbar(props: SidebarToolbarProps) {
  const { collapsed, inlineTitleBar = false } = props;
  return (
    <nav
      aria-label="Sidebar"
      className="absolute top-2.5 z-30 flex gap-1"
      style={{ left: toolbarLeft(inlineTitleBar), ...NO_DRAG }}
    >
      <ActionIconButton
        icon={PanelGlyph}
        variant="ghost"
        size="sm"
        className="ui-ghost"
        aria-label={collapsed ? "Expand sidebar" : "Collapse sidebar"}
        aria-expanded={!collapsed}
        aria-controls={SIDEBAR_ID}
        data-testid="sidebar-collapse-toggle"
        tooltip
        onPress={() => props.onToggle()}
      />
      {collapsed && (
        <ActionIconButton
          icon={PlusIcon}
          variant="ghost"
          size="sm"
          className="ui-ghost"
          aria-label="New task"
          tooltip
          onPress={() => props.onNewJob()}
        />
      )}
    </nav>
  );
}

/** The left inset in pixels that keeps a pane's header clear of the toolbar of a collapsed sidebar. */
export function sidebarToolbarInset(inlineTitleBar: boolean): number {
  return toolbarLeft(inlineTitleBar) + TOOLBAR_WIDTH_PX;
}

/** An inline title bar has the system's window buttons in the corner. */
function toolbarLeft(inlineTitleBar: boolean): number {
  return inlineTitleBar ? 80 : 8;
}

function PanelGlyph() {
  return (
    <svg
      viewBox="0 0 24 24"
      aria-hidden="true"
      className="size-4 fill-none stroke-[1.75] stroke-current"
    >
      <rect x="3" y="4" width="18" height="16" rx="2" />
      <path d="M9 4v16" />
    </svg>
  );
}
