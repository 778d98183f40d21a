/*
 * Shows the list box in its main uses: plain, in sections, virtualized, and reordered by dragging.
 * Each example passes its props through `Framed`, which draws a border of fixed width around the
 * list. The virtualized ones put a `Virtualizer` outside that frame, and it reaches the list
 * through context.
 */
import { DropIndicator, useDragAndDrop } from "react-aria-components/useDragAndDrop";
import { ListLayout, Virtualizer } from "react-aria-components/Virtualizer";
import { useListData } from "react-stately/useListData";
import { Box } from "../primitives/box.tsx";
import { dropIndicatorVariants } from "./list-box-styles.css.ts";
import type { ListEntry, ListItem } from "./list-option.tsx";
import { UNSAFE_ListBox, type UnsafeListBoxProps } from "./unsafe-list-box.tsx";

const CITIES: readonly ListItem[] = ["Accra", "Bergen", "Cusco", "Dhaka"].map((label) => ({
  id: label,
  label,
}));

const REGIONS: readonly ListEntry[] = [
  { id: "north", title: "North", children: CITIES.slice(0, 2) },
  { id: "south", title: "South", children: CITIES.slice(2) },
];

const PAGES: readonly ListItem[] = Array.from({ length: 10_000 }, (_, index) => ({
  id: index + 1,
  label: `Page ${index + 1}`,
}));

/**
 * Splits the ten thousand pages into tens: the third chapter takes `slice(20, 30)`, Pages 21 to
 * 30. Chapter ids are prefixed strings, so they cannot clash with the numeric ids of pages.
 */
const CHAPTERS: readonly ListEntry[] = Array.from({ length: 1000 }, (_, index) => ({
  id: `chapter-${index + 1}`,
  title: `Chapter ${index + 1}`,
  children: PAGES.slice(index * 10, index * 10 + 10),
}));

/**
 * Headings are as tall as options, so a view of 252 pixels holds seven rows of either kind.
 */
const ROWS = { rowSize: 36, headingSize: 36 };

export function Plain() {
  return (
    <Framed
      label="Cities"
      items={CITIES}
      selectionMode="multiple"
      defaultSelectedKeys={["Bergen"]}
      disabledKeys={["Dhaka"]}
    />
  );
}

export function Sections() {
  return <Framed label="Cities" items={REGIONS} showSectionHeader selectionMode="single" />;
}

/** Ten thousand options, of which only those in sight are in the page. */
export function Virtualized() {
  return (
    <Virtualizer layout={ListLayout} layoutOptions={ROWS}>
      <Framed label="Pages" items={PAGES} selectionMode="single" style={{ height: 360 }} />
    </Virtualizer>
  );
}

export function VirtualizedSections() {
  return (
    <Virtualizer layout={ListLayout} layoutOptions={ROWS}>
      <Framed label="Chapters" items={CHAPTERS} showSectionHeader style={{ height: 252 }} />
    </Virtualizer>
  );
}

export function Reorder() {
  // Copied because `CITIES` is readonly, while the list data asks for a mutable array.
  const cities = useListData({ initialItems: [...CITIES] });
  const { dragAndDropHooks } = useDragAndDrop({
    getItems: (keys) => [...keys].map((key) => ({ "text/plain": String(key) })),
    renderDropIndicator: (target) => (
      <DropIndicator
        target={target}
        className={({ isDropTarget }) =>
          dropIndicatorVariants({ orientation: "vertical", isDropTarget })
        }
      />
    ),
    // The list shows whatever order the data has, so a drop must move the items there. Dropping
    // Accra after Cusco gives Bergen, Cusco, Accra, Dhaka.
    onReorder({ keys, target: { key, dropPosition } }) {
      if (dropPosition === "before") cities.moveBefore(key, keys);
      else cities.moveAfter(key, keys);
    },
  });
  return <Framed label="Cities" items={cities.items} dragAndDropHooks={dragAndDropHooks} />;
}

function Framed(props: UnsafeListBoxProps) {
  return (
    <Box
      borderStyle="solid"
      borderWidth="1"
      borderColor="border.medium"
      borderRadius="sm"
      style={{ width: 260 }}
    >
      <UNSAFE_ListBox {...props} />
    </Box>
  );
}
