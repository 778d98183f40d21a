/*
 * Examples of the menu for a gallery, each exported component showing one way to use it. They
 * share three constant lists of entries: nested actions, choices in sections and a short flat
 * list. All but one leave it to the menu whether it is open.
 */
import { FolderIcon, GearIcon, MoreIcon, PencilIcon, PersonIcon } from "@kyr/icons/icons-24.tsx";
import { useState } from "react";
import { ActionButton } from "../buttons/action-button.tsx";
import { Box } from "../primitives/box.tsx";
import type { ListEntry } from "./list-option.tsx";
import { Menu } from "./menu.tsx";

/**
 * Covers what a row can carry: icon, shortcut, description and submenus down to a third level.
 */
const ACTIONS: readonly ListEntry[] = [
  { id: "rename", label: "Rename", icon: PencilIcon, keyboardShortcut: "F2" },
  { id: "move", label: "Move to folder", icon: FolderIcon, description: "3 folders" },
  {
    id: "share",
    label: "Share",
    icon: PersonIcon,
    items: [
      { id: "link", label: "Copy link" },
      { id: "mail", label: "Send by mail" },
      {
        id: "people",
        label: "With people",
        items: [
          { id: "ada", label: "Ada" },
          { id: "grace", label: "Grace" },
        ],
      },
    ],
  },
  { id: "delete", label: "Delete", icon: GearIcon },
];

const SECTIONS: readonly ListEntry[] = [
  {
    id: "sort",
    title: "Sort by",
    children: [
      { id: "name", label: "Name" },
      { id: "date", label: "Date" },
      { id: "size", label: "Size", description: "Slow" },
    ],
  },
  {
    id: "show",
    title: "Show",
    children: [
      { id: "hidden", label: "Hidden files" },
      { id: "previews", label: "Previews" },
    ],
  },
];

export function Actions() {
  return <Menu items={ACTIONS} triggerLabel="Document" disabledKeys={["delete"]} />;
}

/**
 * The keys of both records must be the ids of the sections, "sort" and "show". A plain array of
 * keys beside this object form of `selectionMode` makes the menu throw.
 */
export function Choices() {
  return (
    <Menu
      items={SECTIONS}
      triggerLabel={(isOpen) => (isOpen ? "Choose" : "View")}
      selectionMode={{ sort: "single", show: "multiple" }}
      defaultSelectedKeys={{ sort: ["date"], show: ["previews"] }}
      disallowEmptySelection
    />
  );
}

const PLAIN: readonly ListEntry[] = [
  { id: "rename", label: "Rename", icon: PencilIcon },
  { id: "share", label: "Share", icon: PersonIcon, items: [] },
  { id: "delete", label: "Delete", icon: GearIcon },
];

/** Open for good, and with the page around it in use. */
export function Open() {
  // Null on the first render, so the menu waits. The ref then stores the box, and the second
  // render opens the menu inside it. `isOpen` without a handler keeps it open whatever is pressed.
  const [container, setContainer] = useState<HTMLElement | null>(null);
  return (
    <Box ref={setContainer} style={{ height: 180 }}>
      {container && (
        <Menu
          items={PLAIN}
          triggerLabel="Document"
          disabledKeys={["delete"]}
          portalContainer={container}
          shouldFlip={false}
          isOpen
          isNonModal
        />
      )}
    </Box>
  );
}

/**
 * `buttonProps` is spread first so that the icon replaces its label, which is undefined here. An
 * icon has no text, hence the `aria-label`.
 */
export function OwnTrigger() {
  return (
    <Menu
      items={ACTIONS}
      placement="bottom end"
      renderTrigger={({ buttonProps, ref }) => (
        <ActionButton
          {...buttonProps}
          ref={ref}
          variant="ghost"
          label={<MoreIcon size={16} />}
          aria-label="More actions for Report.pdf"
        />
      )}
    />
  );
}

/**
 * The flag reaches the default button through `buttonProps`.
 */
export function Disabled() {
  return <Menu items={ACTIONS} triggerLabel="Document" isDisabled />;
}
