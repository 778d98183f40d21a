/*
 * Draws the composer's plus button and the menu behind it. The callbacks that are given decide
 * which of the two fixed items are listed, and the key of the chosen item decides which callback
 * runs. When the document item is disabled and stands alone, the button itself is disabled, so
 * that no menu opens without a choice.
 */
import type { ListItem, ListOptionState } from "@kyr/core/lists/list-option.tsx";
import { Menu } from "@kyr/core/lists/menu.tsx";
import { Tooltip } from "@kyr/core/tooltip/tooltip.tsx";
import { PlusIcon } from "@kyr/icons/icons-24.tsx";
import { Glyph } from "../../components/glyph.tsx";
import { optionSurface, ToolbarButton } from "./toolbar-button.tsx";

/** What can be added to a job. An item is offered when its callback is given. */
export interface AddMenuProps {
  readonly onChooseDocument?: () => void;
  /** Disables "Add a document". */
  readonly addDocumentDisabled?: boolean;
  readonly onOpenMcpServers?: () => void;
}

/**
 * The id is also the menu key that `disabledKeys` and `onAction` go by. The glyphs can be used
 * above their definitions because function declarations are hoisted; as `const` arrows they would
 * throw when the module loads.
 */
const DOCUMENT: ListItem = { id: "document", label: "Add a document", icon: DocumentGlyph };
const MCP: ListItem = { id: "mcp", label: "Add MCP servers", icon: PlugGlyph };

/** The composer's plus button. Renders nothing when there is nothing to add. */
export function AddMenu({ onChooseDocument, addDocumentDisabled, onOpenMcpServers }: AddMenuProps) {
  // An absent callback leaves `undefined` in its place, which the filter drops. With
  // `onOpenMcpServers` alone the list is `[MCP]`, so `second` is undefined and the tooltip is that
  // item's own label.
  const items = [onChooseDocument && DOCUMENT, onOpenMcpServers && MCP].filter((item) => !!item);
  const [first, second] = items;
  if (!first) return null;
  return (
    <Menu
      items={items}
      placement="top start"
      offset={4}
      disabledKeys={addDocumentDisabled ? [DOCUMENT.id] : []}
      isDisabled={addDocumentDisabled && !onOpenMcpServers}
      onAction={(key) => (key === DOCUMENT.id ? onChooseDocument : onOpenMcpServers)?.()}
      contentClassName="rounded-lg p-1 *:my-0"
      renderOption={renderItem}
      renderTrigger={({ buttonProps: { className: _, ...buttonProps }, ref }) => (
        <Tooltip text={second ? "Add a document or MCP servers" : first.label}>
          <ToolbarButton {...buttonProps} ref={ref} aria-label="Add to task">
            <PlusIcon size={16} />
          </ToolbarButton>
        </Tooltip>
      )}
    />
  );
}

function renderItem({ label, icon: Icon }: ListItem, state: ListOptionState) {
  return (
    <div
      className={`flex h-8 items-center gap-2 pr-4 pl-2 text-[13px] text-foreground ${optionSurface(state)}`}
    >
      {Icon && <Icon size={16} />}
      {label}
    </div>
  );
}

function DocumentGlyph({ size }: { readonly size: number }) {
  return (
    <Glyph size={size}>
      <path d="M14 3H7a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V8zM14 3v5h5M9 13h6M9 17h4" />
    </Glyph>
  );
}

function PlugGlyph({ size }: { readonly size: number }) {
  return (
    <Glyph size={size}>
      <path d="M9 3v5M15 3v5M6 8h12v4a5 5 0 0 1-5 5h-2a5 5 0 0 1-5-5zM12 17v4" />
    </Glyph>
  );
}
