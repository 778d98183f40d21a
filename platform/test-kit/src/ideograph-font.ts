import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { temporaryFolder } from "./temporary-folder.ts";

const FONTS_OF_TESTS = fileURLToPath(new URL("../fonts.conf", import.meta.url));
const MODEL = import.meta.resolve("pdfjs-dist/standard_fonts/LiberationSans-Regular.ttf");

/**
 * A value of `FONTCONFIG_FILE` that adds a font for Chinese and Japanese to those of the tests. All its
 * characters look alike, and are as wide as they are high.
 */
export function withIdeographFont(): string {
  const folder = temporaryFolder();
  const [font, settings] = [join(folder, "ideographs.ttf"), join(folder, "fonts.conf")];
  writeFileSync(font, ideographFont());
  writeFileSync(
    settings,
    `<fontconfig>
      <include>${FONTS_OF_TESTS}</include>
      <dir>${folder}</dir>
      <match target="scan">
        <test name="file"><string>${font}</string></test>
        <edit name="family"><string>Ideographs</string></edit>
      </match>
    </fontconfig>`,
  );
  return settings;
}

/** The model, with another table of characters at its end. */
function ideographFont(): Buffer {
  const font = readFileSync(new URL(MODEL));
  const entryOf = (table: string) => font.indexOf(table, 12, "latin1");
  const startOf = (table: string) => font.readUInt32BE(entryOf(table) + 8);
  const unitsPerEm = font.readUInt16BE(startOf("head") + 18);
  let glyph = 1;
  while (font.readUInt16BE(startOf("hmtx") + 4 * glyph) !== unitsPerEm) glyph++;
  // For all of Unicode (3, 10), a list of ranges with one glyph each (13).
  const header = [0, 1, 3, 10, 0, 12, 13, 0, 0, 28, 0, 0, 0, 1];
  const range = [0, 0x3040, 0, 0x9fff, 0, glyph];
  const table = Buffer.from(new Uint16Array([...header, ...range]).buffer).swap16();
  font.writeUInt32BE(font.length, entryOf("cmap") + 8);
  font.writeUInt32BE(table.length, entryOf("cmap") + 12);
  return Buffer.concat([font, table]);
}
