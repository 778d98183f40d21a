import { fixedStyle } from "./styles/style-toolkit.ts";

export const listClass = fixedStyle("base", {
  own: { overflow: "auto", outline: "none", borderRadius: "inherit" },
});

/** The layout of a list that isn't laid out by a virtualizer. */
export const stackClass = fixedStyle("base", {
  own: {
    selectors: {
      '&[data-layout="stack"]': { display: "flex", flexDirection: "column" },
      '&[data-layout="stack"][data-orientation="horizontal"]': { flexDirection: "row" },
    },
  },
});
