/*
 * Checks the menu template by flattening it to text, one string for each top entry, so that a
 * wrong order, separator or accelerator shows as a difference between strings. One test builds the
 * menu for Linux, the other for macOS, and both compare the whole outline. The actions are stubs
 * that nothing here calls.
 */
import type { MenuItem } from "@kyr/shell/menu.ts";
import { expect, test } from "vitest";
import { appMenuTemplate } from "./app-menu.ts";

/** The menu in one line for each top entry. */
function outline(platform: string): string[] {
  const nothing = () => {};
  const menu = appMenuTemplate({
    platform,
    onSave: nothing,
    onOpenSettings: nothing,
    onNewTask: nothing,
    onCloseTab: nothing,
    onCheckForUpdates: nothing,
  });
  return menu.map((entry) => {
    // Standard menus have a role and no label. Without items, as with `edit`, the name is the
    // whole line.
    const name = "label" in entry ? entry.label : entry.role;
    return "items" in entry ? `${name}: ${entry.items.map(textOf).join(" ")}` : name;
  });
}

function textOf(item: MenuItem): string {
  // A separator has neither role nor label, so it must be told apart first.
  if ("type" in item) return "|";
  return "role" in item
    ? item.role
    : item.label + (item.accelerator ? ` [${item.accelerator}]` : "");
}

test("outside macOS the settings are in the File menu", () => {
  expect(outline("linux")).toEqual([
    "File: New Task [CmdOrCtrl+N] | Save [CmdOrCtrl+S] Close Tab [CmdOrCtrl+W] | Settings… [CmdOrCtrl+,] | quit",
    "edit",
    "view",
    "window",
    "Help: Check for Updates…",
  ]);
});

test("on macOS they are in the application menu", () => {
  expect(outline("darwin")).toEqual([
    "application: about | Settings… [CmdOrCtrl+,] | services | hide hide-others show-all | quit",
    "File: New Task [CmdOrCtrl+N] | Save [CmdOrCtrl+S] | Close Tab [CmdOrCtrl+W] close-window",
    "edit",
    "view",
    "window",
    "Help: Check for Updates…",
  ]);
});
