import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { joinClassNames } from "@kyr/core/styles/join-class-names.ts";
import { PlusIcon } from "@kyr/icons/icons-24.tsx";
import { type ReactNode, useState } from "react";
import { ResizeHandle } from "./resize-handle.tsx";
import { SIDEBAR_ID } from "./sidebar-size.ts";
import { DRAG } from "./title-bar.ts";

interface SidebarProps {
  /** The list of jobs, which fills the free height. */
  children: ReactNode;
  /** The account's row at the bottom. */
  footer?: ReactNode;
  onNewJob(): void;
  /** Whether the page draws the window's title bar. */
  inlineTitleBar?: boolean;
  collapsed?: boolean;
  width: number;
  onResize(width: number): void;
}

/** The column at the window's left. */
export function Sidebar(props: SidebarProps) {
  const { collapsed = false } = props;
  const [draggedWidth, setDraggedWidth] = useState<number | null>(null);
  const width = draggedWidth ?? props.width;
  return (
    <aside
      id={SIDEBAR_ID}
      data-collapsed={collapsed}
      aria-hidden={collapsed}
      className={joinClassNames(
        "relative shrink-0 bg-surface text-surface-foreground",
        collapsed ? "" : "border-r",
        draggedWidth === null ? "motion-sidebar" : "",
      )}
      style={{ width: collapsed ? 0 : width }}
    >
      <div className={joinClassNames("h-full overflow-clip", collapsed ? "invisible" : "")}>
        {/* The content keeps its width while the sidebar opens, so that no line wraps anew. */}
        <div className="flex h-full flex-col" style={{ width: width - 1 }}>
          <div className="h-13 shrink-0" style={props.inlineTitleBar ? DRAG : undefined} />
          <div className="px-3 pb-2">
            <ActionButton
              label="New task"
              iconStart={PlusGlyph}
              className="w-full"
              onPress={() => props.onNewJob()}
            />
          </div>
          <div className="flex min-h-0 flex-1 flex-col">{props.children}</div>
          {props.footer}
        </div>
      </div>
      {!collapsed && (
        <ResizeHandle width={width} onDrag={setDraggedWidth} onResize={props.onResize} />
      )}
    </aside>
  );
}

function PlusGlyph({ className }: { className?: string }) {
  return <PlusIcon size={16} className={className} aria-hidden />;
}
