/*
 * Shows the list box in five set-ups, from single choice to an empty list. Four of them pass their
 * props through `Framed`, which adds a border, while the empty one renders the list box bare. Only
 * the reordering example keeps its items in state, because a drop has to change their order.
 */
import { GearIcon, PencilIcon, PersonIcon } from "@kyr/icons/icons-24.tsx";
import type { ComponentProps } from "react";
import { useListData } from "react-stately/useListData";
import { Box } from "../primitives/box.tsx";
import { ListBox } from "./list-box.tsx";
import type { ListItem } from "./list-option.tsx";

const MODELS = [
  {
    id: "swift",
    title: "Swift models",
    children: [
      { id: "finch", label: "Finch" },
      { id: "wren", label: "Wren" },
    ],
  },
  {
    id: "thorough",
    title: "Thorough models",
    children: [
      { id: "heron", label: "Heron" },
      { id: "crane", label: "Crane" },
      { id: "stork", label: "Stork" },
    ],
  },
];

const ITEMS: readonly ListItem[] = [
  { id: "edit", label: "Edited by me", icon: PencilIcon },
  { id: "shared", label: "Shared with me", icon: PersonIcon },
  { id: "system", label: "Made by the system", icon: GearIcon },
];

const PAGES: readonly ListItem[] = Array.from({ length: 24 }, (_, index) => ({
  id: index + 1,
  label: `Page ${index + 1}`,
}));

export function Single() {
  return (
    <Framed
      label="Documents"
      items={ITEMS}
      selectionMode="single"
      defaultSelectedKeys={["shared"]}
      disabledKeys={["system"]}
    />
  );
}

export function Sections() {
  // Keys are shared by the whole list, so "heron" selects an option inside the second section
  // without naming that section.
  return (
    <Framed
      label="Model"
      items={MODELS}
      selectionMode="single"
      defaultSelectedKeys={["heron"]}
      showSectionHeader
      withSectionHeaderPadding
    />
  );
}

/** Rows can be dragged; near the ends of the list it scrolls. */
export function Reorder() {
  // The spread makes a mutable copy, since `PAGES` is readonly.
  const pages = useListData({ initialItems: [...PAGES] });
  return (
    <Framed
      label="Pages"
      items={pages.items}
      selectionMode="multiple"
      enableReorder
      onReorder={({ keys, target: { key, dropPosition } }) => {
        // Every position other than "before" counts as after the target. Dropping page 5 before
        // page 2 gives 1, 5, 2, 3, 4, 6.
        if (dropPosition === "before") pages.moveBefore(key, keys);
        else pages.moveAfter(key, keys);
      }}
      renderDragPreview={(items) => <span>{items.length} pages</span>}
      style={{ height: 216 }}
    />
  );
}

export function Horizontal() {
  return (
    <Framed
      label="Documents"
      items={ITEMS}
      orientation="horizontal"
      selectionMode="multiple"
      defaultSelectedKeys={["edit", "shared"]}
    />
  );
}

export function Empty() {
  return <ListBox label="Documents" items={[]} />;
}

function Framed(props: ComponentProps<typeof ListBox>) {
  // The border hugs the list, but where the parent is narrower than 240 px the minimum width wins
  // over the maximum.
  return (
    <Box
      borderStyle="solid"
      borderWidth="1"
      borderColor="border.medium"
      borderRadius="sm"
      style={{ width: "fit-content", minWidth: 240, maxWidth: "100%" }}
    >
      <ListBox {...props} />
    </Box>
  );
}
