import { fixedStyle } from "../styles/style-toolkit.ts";

/** The list of a menu or submenu, which fills its popover. */
export const menuClass = fixedStyle("base", {
  atomic: {
    borderRadius: "sm",
    borderStyle: "solid",
    borderWidth: "1",
    borderColor: "border.medium",
    backgroundColor: "background.primary.subtle",
  },
  own: {
    boxSizing: "border-box",
    minWidth: "max(150px, 100%)",
    // A label too long for the window is cut.
    maxWidth: "calc(100vw - 24px)",
    maxHeight: "inherit",
    overflowY: "auto",
    outline: "none",
  },
});
