import { ActionIconButton } from "@kyr/core/buttons/action-icon-button.tsx";
import type { ReactNode } from "react";
import { Badge } from "../components/badge.tsx";
import { CollapseGlyph, MaximizeGlyph, MinimizeGlyph } from "./panel-glyphs.tsx";

/** Tooltips open beside the button, because the native viewer would cover one below it. */
const CANVAS_TOOLTIP = { placement: "left", shouldFlip: false } as const;

interface PanelHeaderProps {
  /** The desk chip and the tabs. */
  readonly children: ReactNode;
  /** Why the document can't be edited; undefined when it can. */
  readonly whyReadOnly: string | undefined;
  /** The chat is not docked. */
  readonly focused: boolean;
  readonly onFocus: (() => void) | undefined;
  readonly onCollapse: () => void;
}

/** The top row of the canvas panel. */
export function PanelHeader({
  children,
  whyReadOnly,
  focused,
  onFocus,
  onCollapse,
}: PanelHeaderProps) {
  return (
    <div className="@container flex h-13 shrink-0 items-center gap-1 border-b px-3">
      {children}
      <div className="mx-1 h-5 w-px shrink-0 bg-border" />
      {whyReadOnly && (
        <Badge
          variant="secondary"
          data-testid="canvas-read-only"
          title={whyReadOnly}
          className="shrink-0"
        >
          Read-only
        </Badge>
      )}
      {onFocus && (
        <span
          role="none"
          className="contents"
          // Who writes or searches in the document and hides the chat goes on where they are.
          onMouseDownCapture={(event) => !focused && event.preventDefault()}
        >
          <ActionIconButton
            size="sm"
            variant="toolbar"
            icon={focused ? MinimizeGlyph : MaximizeGlyph}
            aria-pressed={focused}
            aria-label={
              focused
                ? "Dock the chat beside this document"
                : "Hide the chat and give the window to this document"
            }
            tooltip={{
              ...CANVAS_TOOLTIP,
              text: focused ? "Dock: show the chat" : "Focus: hide the chat",
            }}
            onPress={() => onFocus()}
          />
        </span>
      )}
      <ActionIconButton
        size="sm"
        variant="toolbar"
        icon={CollapseGlyph}
        aria-label="Collapse canvas"
        tooltip={CANVAS_TOOLTIP}
        onPress={() => onCollapse()}
      />
    </div>
  );
}
