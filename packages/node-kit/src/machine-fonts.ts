import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { promisify } from "node:util";
import { Slots } from "./slots.ts";

/** What a font should look like. */
export interface MachineFontStyle {
  font: "sans" | "serif" | "monospace";
  bold: boolean;
  italic: boolean;
}

const FAMILIES = {
  sans: "Arial,sans-serif",
  serif: "Times New Roman,serif",
  monospace: "Courier New,monospace",
};

/** Every Mac has this font, which covers most scripts. */
const MAC_FONT = "/System/Library/Fonts/Supplemental/Arial Unicode.ttf";

/** Any page can ask for fonts, so only a few processes and large files are open at once. */
const lookups = new Slots(2);

/**
 * Reads the font of this machine that has most of the characters, and looks as asked if there is one.
 * It may still lack some or all of them. Returns nothing when fonts can't be looked up here. `skipped`
 * fonts that suit better are left out.
 */
export async function findMachineFont(
  characters: string,
  style: MachineFontStyle,
  skipped = 0,
): Promise<Uint8Array | undefined> {
  const files = async () =>
    process.platform === "darwin" ? [MAC_FONT] : matches(characters, style, skipped > 0);
  const read = async () => readFile((await files())[skipped]!);
  return lookups.run(read).catch(() => undefined);
}

/** Asks fontconfig, which ranks fonts by their characters first, and by their look next. */
async function matches(
  characters: string,
  style: MachineFontStyle,
  all: boolean,
): Promise<string[]> {
  const codes = [...characters].map((character) => character.codePointAt(0)!.toString(16));
  const pattern = [
    FAMILIES[style.font],
    style.bold && "bold",
    style.italic && "italic",
    "outline=true",
    "color=false",
    "variable=false",
    `charset=${codes.join(" ")}`,
  ];
  const { stdout } = await promisify(execFile)(
    "fc-match",
    ["--format", "%{file}\n", pattern.filter(Boolean).join(":"), ...(all ? ["--sort"] : [])],
    { timeout: 10_000 },
  );
  return [...new Set(stdout.split("\n"))];
}
