/*
 * Builds the application's menu as plain data from a platform name and the callbacks for its
 * items. The items that both layouts share are made once and then placed in one of two
 * arrangements: macOS gets an application menu with the settings and quit, while elsewhere these
 * two end the File menu. The standard menus and Help follow in both.
 */
import type { LabelledItem, MenuItem, MenuTemplate, StandardMenu } from "@kyr/shell/menu.ts";

export interface AppMenuOptions {
  /** As `process.platform` names it. */
  platform: string;
  onSave: () => void;
  onOpenSettings: () => void;
  onNewTask: () => void;
  onCloseTab: () => void;
  onCheckForUpdates: () => void;
}

/**
 * The same object stands at several places in one template, so a change to it would show at all of
 * them.
 */
const SEPARATOR: MenuItem = { type: "separator" };
const STANDARD_MENUS: { role: StandardMenu }[] = [
  { role: "edit" },
  { role: "view" },
  { role: "window" },
];

export function appMenuTemplate(options: AppMenuOptions): MenuTemplate {
  const newTask = item("New Task", options.onNewTask, "CmdOrCtrl+N");
  const save = item("Save", options.onSave, "CmdOrCtrl+S");
  const closeTab = item("Close Tab", options.onCloseTab, "CmdOrCtrl+W");
  const settings = item("Settings…", options.onOpenSettings, "CmdOrCtrl+,");
  const help = { label: "Help", items: [item("Check for Updates…", options.onCheckForUpdates)] };

  // Every name but `darwin` gets this layout, even an unknown one.
  if (options.platform !== "darwin") {
    const file: MenuItem[] = [
      newTask,
      SEPARATOR,
      save,
      closeTab,
      SEPARATOR,
      settings,
      SEPARATOR,
      { role: "quit" },
    ];
    return [{ label: "File", items: file }, ...STANDARD_MENUS, help];
  }
  return [
    { role: "application", items: macApplicationItems(settings) },
    {
      label: "File",
      items: [newTask, SEPARATOR, save, SEPARATOR, closeTab, { role: "close-window" }],
    },
    ...STANDARD_MENUS,
    help,
  ];
}

function macApplicationItems(settings: MenuItem): MenuItem[] {
  return [
    { role: "about" },
    SEPARATOR,
    settings,
    SEPARATOR,
    { role: "services" },
    SEPARATOR,
    { role: "hide" },
    { role: "hide-others" },
    { role: "show-all" },
    SEPARATOR,
    { role: "quit" },
  ];
}

function item(label: string, action: () => void, accelerator?: string): LabelledItem {
  // Without an accelerator the spread adds nothing, so the key is absent rather than undefined.
  return { label, action, ...(accelerator && { accelerator }) };
}
