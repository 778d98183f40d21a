import rendererStylesheet from "../../renderer/styles.css?raw";
import pageRules from "./canvas-page.css?raw";

/** With fewer custom properties, the block that was found is not the palette. */
const MIN_PALETTE_SIZE = 20;

/** The custom properties of one block of the app's stylesheet, renamed to the `--kyr-` prefix. */
export function paletteBlock(selector: string, stylesheet = rendererStylesheet): string {
  const lines = stylesheet.split("\n");
  const start = lines.findIndex((line) => line.startsWith(`${selector} {`));
  const end = lines.findIndex((line, index) => index > start && line.startsWith("}"));
  if (start < 0 || end < 0) {
    throw new Error(`canvas palette: missing ${selector} block in renderer stylesheet`);
  }
  const block = lines.slice(start, end).join("\n");
  const declarations = [...block.matchAll(/^\s*--([a-z0-9-]+):([^;]*);/gm)].map(
    ([, name, value]) => `  --kyr-${name}: ${value!.trim().replaceAll("var(--", "var(--kyr-")};`,
  );
  if (declarations.length < MIN_PALETTE_SIZE) {
    throw new Error(`canvas palette: incomplete ${selector} block`);
  }
  return declarations.join("\n");
}

const CANVAS_PALETTE = `:root {
  color-scheme: light;
${paletteBlock(":root")}
}

@media (prefers-color-scheme: dark) {
:root {
  color-scheme: dark;
${paletteBlock(".dark")}
}
}`;

/** Gives plain HTML the app's look, in the system's light or dark scheme. */
export const CANVAS_STYLESHEET = `${CANVAS_PALETTE}\n\n${pageRules}`.trim();
