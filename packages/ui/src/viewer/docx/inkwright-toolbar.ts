import { INKWRIGHT_ACTIONS } from "./inkwright-actions.ts";
import type { InkwrightEditor, ToolbarConfig, ToolbarItem } from "./inkwright-engine.ts";

/** A host that is narrower than this, in pixels, gets the compact toolbar. */
const INKWRIGHT_COMPACT_MAX_WIDTH = 900;

const INKWRIGHT_MORE_TOOLS_ACTION = "kyr.more-tools";
const INKWRIGHT_FEWER_TOOLS_ACTION = "kyr.fewer-tools";

/** The toolbar of a wide host. */
const INKWRIGHT_DEFAULT_TOOLBAR: ToolbarConfig = {
  items: [
    ...shownOn("desktop", [
      control("command-palette"),
      separator("sep-after-command-palette"),
      control("find"),
      separator("sep-after-find"),
    ]),
    control("zoom-select", "zoom"),
    separator("sep-after-zoom"),
    ...shownOn("mobile", [control("mobile-lock"), separator("separator-after-mobile-lock")]),
    ...shownOn("desktop", [
      ...buttons("undo", "redo"),
      separator("sep-after-undo-redo"),
      control("style-menu"),
      separator("sep-after-style"),
      control("font-family-select", "font-family"),
      control("font-size-input", "font-size"),
      separator("sep-after-font"),
      ...buttons("bold", "italic", "underline", "strikethrough", "subscript", "superscript"),
      separator("sep-after-character-formatting"),
      control("text-color-picker", "text-color"),
      control("highlight-color-picker", "highlight-color"),
      separator("sep-after-colors"),
      ...buttons("align-left", "align-center", "align-right", "align-justify"),
      separator("sep-after-alignment"),
      control("line-spacing-menu"),
      separator("sep-after-line-spacing"),
      control("bulleted-list"),
      control("numbered-list"),
      separator("sep-after-lists"),
      ...buttons("decrease-indent", "increase-indent"),
      separator("sep-after-indentation"),
      ...buttons("clear-formatting", "formatting-marks"),
      separator("sep-after-formatting-marks"),
      ...["page-setup", "header-footer", "insert", "paragraph", "table", "shape"].flatMap(
        (name) => [control(`${name}-menu`), separator(`sep-after-${name}`)],
      ),
      control("editor-mode"),
      separator("sep-after-editor-mode"),
    ]),
    control("download-menu"),
    ...shownOn("desktop", [
      separator("sep-before-ui-settings"),
      control("ui-settings-menu"),
      separator("sep-after-ui-settings"),
    ]),
  ],
};

/** The toolbar of a narrow host, which fits on one line. */
const COMPACT_INKWRIGHT_TOOLBAR: ToolbarConfig = {
  items: [
    control("compact-undo", "undo"),
    control("compact-redo", "redo"),
    separator("compact-history-separator"),
    control("compact-zoom", "zoom"),
    control("compact-style", "style-menu"),
    control("compact-bold", "bold"),
    control("compact-italic", "italic"),
    control("compact-underline", "underline"),
    control("compact-insert", "insert-menu"),
    control("compact-command-palette", "command-palette"),
    { type: "action", id: "compact-more-tools", actionId: INKWRIGHT_MORE_TOOLS_ACTION },
  ],
};

const NARROW_FULL_TOOLBAR: ToolbarConfig = {
  items: [
    { type: "action", id: "expanded-fewer-tools", actionId: INKWRIGHT_FEWER_TOOLS_ACTION },
    ...INKWRIGHT_DEFAULT_TOOLBAR.items,
  ],
};

/**
 * Gives the editor its actions, and the toolbar that fits the host's width whenever that changes.
 * Returns a function that stops following.
 */
export function followInkwrightWidth(
  host: HTMLElement,
  editor: Pick<InkwrightEditor, "setActions" | "setToolbarConfig">,
): () => void {
  let width = host.clientWidth;
  let isExpanded = false;
  let applied: ToolbarConfig | undefined;

  function fit(): void {
    if (width <= 0) return;
    const isNarrow = width < INKWRIGHT_COMPACT_MAX_WIDTH;
    isExpanded &&= isNarrow;
    const narrowToolbar = isExpanded ? NARROW_FULL_TOOLBAR : COMPACT_INKWRIGHT_TOOLBAR;
    const toolbar = isNarrow ? narrowToolbar : INKWRIGHT_DEFAULT_TOOLBAR;
    if (toolbar === applied) return;
    editor.setToolbarConfig(toolbar);
    applied = toolbar;
  }

  function setExpanded(value: boolean): void {
    isExpanded = value;
    fit();
  }

  editor.setActions([
    ...INKWRIGHT_ACTIONS,
    { id: INKWRIGHT_MORE_TOOLS_ACTION, label: "More tools", handler: () => setExpanded(true) },
    { id: INKWRIGHT_FEWER_TOOLS_ACTION, label: "Fewer tools", handler: () => setExpanded(false) },
  ]);
  fit();
  const sizes = new ResizeObserver((reports) => {
    width = reports.at(-1)!.contentRect.width;
    fit();
  });
  sizes.observe(host);
  return () => sizes.disconnect();
}

function control(id: string, builtInType = id): ToolbarItem {
  return { type: "built-in", id, builtInType };
}

function buttons(...types: string[]): ToolbarItem[] {
  return types.map((type) => control(`${type}-btn`, type));
}

function separator(id: string): ToolbarItem {
  return { type: "separator", id };
}

function shownOn(device: "mobile" | "desktop", items: ToolbarItem[]): ToolbarItem[] {
  return items.map((item) => ({
    ...item,
    visible: ({ mobile }) => mobile === (device === "mobile"),
  }));
}
