/** The PDF viewer's colour variables, and the app's palette entry behind each. */
const COLORS = {
  "Desk-background": "surface",
  "Toolbar-background": "background",
  "Sidebar-background": "background",
  "Popover-background": "popover",
  "Popover-color": "popover-foreground",
  "Text-color": "foreground",
  "Hint-color": "muted-foreground",
  "Border-color": "border",
  "Active-background": "brand",
  "Active-color": "brand-foreground",
  "Thumbnail-selected": "brand",
  "Focus-color": "ring",
};

const DECLARATIONS = [
  ...Object.entries(COLORS).map(([name, color]) => `--Ormskel-${name}: hsl(var(--${color}));`),
  "--Ormskel-Font: var(--font-sans, system-ui, sans-serif);",
];

/** The style sheet that gives the PDF viewer the app's look, as a data URL. */
export const PDF_STYLE_SHEET = `data:text/css,${encodeURIComponent(`:root { ${DECLARATIONS.join(" ")} }`)}`;
