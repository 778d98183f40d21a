/*
 * Shows the icon sets for inspection by eye: one view lists each set by grid size, the other puts
 * icons into running text. The sets are namespace imports, so a new icon appears without being
 * registered, and anything else exported from those modules would be rendered as a component too.
 */
import type { ComponentType } from "react";
import type { IconProps } from "./drawing.tsx";
import * as icons8 from "./icons-8.tsx";
import * as icons12 from "./icons-12.tsx";
import * as icons16 from "./icons-16.tsx";
import * as icons20 from "./icons-20.tsx";
import * as icons24 from "./icons-24.tsx";

const SETS: Record<number, Record<string, ComponentType<IconProps>>> = {
  8: icons8,
  12: icons12,
  16: icons16,
  20: icons20,
  24: icons24,
};

/** Every icon as large as its grid, and four times that. */
export function AllSets() {
  // Object keys come back as strings, hence `Number(grid)`: the set of 8 is shown at 32 and 8.
  return Object.entries(SETS).map(([grid, icons]) => (
    <div key={grid} style={{ display: "flex", flexWrap: "wrap", gap: 16, marginBlockEnd: 24 }}>
      {Object.entries(icons).map(([name, Icon]) => (
        <figure key={name} style={{ margin: 0, textAlign: "center" }}>
          <Icon size={Number(grid) * 4} />
          <figcaption>
            <Icon size={Number(grid)} /> {name.replace("Icon", "")}
          </figcaption>
        </figure>
      ))}
    </div>
  ));
}

export function InText() {
  return [12, 16, 24].map((fontSize) => (
    <p key={fontSize} style={{ fontSize, margin: 0 }}>
      <icons24.FolderIcon /> An icon is as high <icons24.SearchIcon /> as the text around it.
    </p>
  ));
}
