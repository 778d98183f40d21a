/** The outlines of the view's icons, in a box of 20 by 20 units. */
export const ICONS = {
  sidebar:
    "M4.5 4h11A1.5 1.5 0 0 1 17 5.5v9a1.5 1.5 0 0 1-1.5 1.5h-11A1.5 1.5 0 0 1 3 14.5v-9A1.5 1.5 0 0 1 4.5 4zM8 4v12",
  up: "M5.5 12.25 10 7.75l4.5 4.5",
  down: "M5.5 7.75 10 12.25l4.5-4.5",
  minus: "M5 10h10",
  plus: "M5 10h10M10 5v10",
  search: "M14 9A5 5 0 1 1 4 9a5 5 0 0 1 10 0zM12.75 12.75l3.5 3.5",
  close: "M5.5 5.5l9 9M14.5 5.5l-9 9",
  highlight: "M6.5 9.5 13 3l4 4-6.5 6.5h-3l-1-1zM6.5 12.5 3.5 15.5h3l1-2M10 17h7",
  text: "M4.5 6V4.5h11V6M10 4.5v11M8 15.5h4",
  draw: "M3 12c2-4 5.5-8 7-7s-4.5 8-3 9.5 5-5 6.5-4-.5 4 .5 4.5 2-.5 3-1.5",
  undo: "M7.5 4.5 4 8l3.5 3.5M4 8h8.25a3.75 3.75 0 0 1 0 7.5H9",
  redo: "M12.5 4.5 16 8l-3.5 3.5M16 8H7.75a3.75 3.75 0 0 0 0 7.5H11",
} as const;

export type IconName = keyof typeof ICONS;
