/*
 * Turns the bytes of an RTF file into outline blocks in one pass over its tokens. Control words
 * change the scope of the current group, which lasts until its closing brace, or collect a
 * paragraph, cell and row until a word such as `\par`, `\cell` or `\row` ends them. The scope's
 * destination decides whether text becomes a span, a list label, a style name, field code, a
 * bookmark or nothing. Notes and text boxes go to nested readers that share the definitions and
 * the token position, so the outer reader resumes after the brace that closed the inner.
 */
import { hyperlinkTarget, instructionIn } from "../model/field-instructions.ts";
import { formatNumber } from "../model/number-formats.ts";
import type { NoteKind } from "../model/stories.ts";
import {
  addSpan,
  type EMPHASES,
  type Emphasis,
  leadsOutside,
  linkTo,
  noteAtEnd,
  type OutlineBlock,
  type OutlineCell,
  type OutlineParagraph,
  type Span,
} from "./outline.ts";

/** What a group inherits from the one around it. */
interface Scope extends Emphasis {
  destination: "text" | "label" | "styles" | "fonts" | "shape" | "code" | "bookmark" | "skipped";
  hidden?: boolean;
  font?: number;
  /** The instruction of the field around it. */
  field?: { code: string };
  /** Where it leads. */
  link?: string | undefined;
  /** How many characters follow each `\u` for readers that don't know it. */
  fallbackLength: number;
}

/**
 * Lasts across `\par`, so later paragraphs keep these values until `\pard` clears them.
 */
interface ParagraphState {
  style?: number;
  heading?: number;
  list?: number;
  level?: number;
  inTable?: boolean;
  isRightToLeft?: boolean;
}

/**
 * The groups are word, number, hex run, symbol, brace and plain text; bare line breaks match
 * without a group and so are dropped. The order matters: hex bytes must be tried before the single
 * symbol, or `\'e9` would read as the symbol `'` and the text `e9`. One space after a control word
 * belongs to the word.
 */
const TOKEN =
  /\\([a-z]+)(-?\d+)? ?|((?:\\'[\da-f]{2})+)|\\([\s\S])|([{}])|([^\\{}\r\n]+)|[\r\n]+/giy;

const SKIPPED = new Set(
  "colortbl info pict object header headerl headerr headerf footer footerl footerr footerf footnote fldinst listtable listoverridetable nonshppict nonesttables shprslt xe tc".split(
    " ",
  ),
);

/** Destinations that readers may skip, but this one doesn't. */
const OPTIONAL = new Map<string, Scope["destination"]>([
  ["fldinst", "code"],
  ["bkmkstart", "bookmark"],
]);

/**
 * These are looked up before the words that set destinations, and go through `#text`, so a `\tab`
 * inside a label or field code lands there too. `nestcell` becomes a tab, which keeps a nested
 * table as text of the outer cell.
 */
const CHARACTERS = new Map(
  Object.entries({
    line: "\n",
    tab: "\t",
    nestcell: "\t",
    nestrow: "\n",
    emdash: "—",
    endash: "–",
    bullet: "•",
    lquote: "‘",
    rquote: "’",
    ldblquote: "“",
    rdblquote: "”",
    emspace: "\u2003",
    enspace: "\u2002",
    "~": "\u00a0",
    _: "\u2011",
    "-": "\u00ad",
    "\\": "\\",
    "{": "{",
    "}": "}",
  }),
);

const SWITCHES = new Map<string, (typeof EMPHASES)[number] | "hidden">([
  ["b", "bold"],
  ["i", "italic"],
  ["ul", "underline"],
  ["uldb", "underline"],
  ["strike", "strikeout"],
  ["v", "hidden"],
  ["deleted", "hidden"],
]);

const HEIGHTS = new Map<string, Emphasis["verticalAlign"]>([
  ["super", "superscript"],
  ["sub", "subscript"],
  ["nosupersub", undefined],
]);

/** The code page of each character set that a font can state. */
const CHARACTER_SETS: Record<number, number> = {
  0: 1252,
  77: 10000,
  128: 932,
  129: 949,
  134: 936,
  136: 950,
  161: 1253,
  162: 1254,
  163: 1258,
  177: 1255,
  178: 1256,
  186: 1257,
  204: 1251,
  222: 874,
  238: 1250,
};

const CODE_PAGES: Record<number, string> = {
  932: "shift_jis",
  936: "gbk",
  949: "euc-kr",
  950: "big5",
  10000: "macintosh",
  65001: "utf-8",
};

/** How the numbers of notes are written, by the end of the control word that says so. */
const NOTE_FORMATS = new Map([
  ["ar", "decimal"],
  ["alc", "lowerLetter"],
  ["auc", "upperLetter"],
  ["rlc", "lowerRoman"],
  ["ruc", "upperRoman"],
]);

/** Reads the paragraphs, headings, emphasis, lists and tables of an RTF file. Notes come after the text. */
export function readRtf(bytes: Uint8Array): OutlineBlock[] {
  // This encoding maps each byte to one character, so offsets in the string equal offsets in the
  // file and `\bin` can skip by byte count. Hex escapes are decoded later, with the code page of
  // their font.
  const source = new TextDecoder("windows-1252").decode(bytes);
  if (!source.trimStart().startsWith("{\\rtf")) throw new Error("it is not an RTF document");
  const notes = { footnote: newNotes(), endnote: newNotes() };
  const definitions: Definitions = { fonts: new Map(), styleNames: new Map(), notes };
  const text = new RtfReader(definitions).read(source, new RegExp(TOKEN));
  return [...text, ...notes.footnote.blocks, ...notes.endnote.blocks];
}

/** The notes of one kind that were read so far. */
interface Notes {
  readonly blocks: OutlineBlock[];
  count: number;
  format: string;
}

function newNotes(): Notes {
  return { blocks: [], count: 0, format: "decimal" };
}

/** What the head of a file defines, and the notes of its text. */
interface Definitions {
  readonly notes: Readonly<Record<NoteKind, Notes>>;
  /** The decoder of each font that states a character set. */
  readonly fonts: Map<number, TextDecoder>;
  readonly styleNames: Map<number, string>;
  defaultFont?: number;
  decoder?: TextDecoder;
}

class RtfReader {
  readonly #definitions: Definitions;
  readonly #blocks: OutlineBlock[] = [];
  /** The paragraphs of text boxes, which follow the paragraph that holds the box. */
  readonly #boxed: OutlineBlock[] = [];
  readonly #outer: Scope[];
  #scope: Scope = { destination: "text", fallbackLength: 1 };
  #paragraph: ParagraphState = {};
  readonly #spans: Span[] = [];
  #label: string | undefined;
  #bookmarks: string[] = [];
  readonly #cell: OutlineBlock[] = [];
  readonly #row: OutlineCell[] = [];
  /** By cell of the current row, whether it is merged into the one before it. */
  #merges: boolean[] = [];
  #isMerged = false;
  /** Whether the next note has a number, and not a mark of its own. */
  #isNoteCounted = false;
  #defined = 0;
  #toSkip = 0;

  /** `outer` are the groups that are open already. */
  constructor(definitions: Definitions, outer: Scope[] = []) {
    this.#definitions = definitions;
    this.#outer = outer;
  }

  /** Reads up to the end of the outermost group. */
  read(source: string, tokens: RegExp): OutlineBlock[] {
    for (let token = tokens.exec(source); token; token = tokens.exec(source)) {
      const [, word, number, hex, symbol, brace, text] = token;
      // The raw data may contain braces and backslashes, so it has to be jumped over and not
      // matched.
      if (word === "bin") tokens.lastIndex += Math.max(0, Number(number ?? 0));
      else if (word === "shptxt" && this.#scope.destination === "shape") {
        // The inner reader starts with one open scope, so the brace that closes this group ends
        // it. That brace is then consumed, hence the explicit `#closeGroup` here.
        this.#boxed.push(...new RtfReader(this.#definitions, [this.#scope]).read(source, tokens));
        this.#closeGroup();
      } else if (word === "footnote" && this.#isInText()) {
        // `\ftnalt` counts when it directly follows `\footnote`. This must be checked before the
        // nested reader moves `lastIndex`.
        const kind = source.startsWith("\\ftnalt", tokens.lastIndex) ? "endnote" : "footnote";
        const blocks = new RtfReader(this.#definitions, [this.#scope]).read(source, tokens);
        // The group closes first, so that the mark is added with the formatting around the note
        // and not with that inside it.
        this.#closeGroup();
        this.#addNote(kind, blocks);
      } else if (word ?? symbol)
        this.#control((word ?? symbol)!, number === undefined ? undefined : Number(number));
      else if (hex) {
        const bytes = Uint8Array.fromHex(this.#unskipped(hex, 4).replaceAll("\\'", ""));
        const decoder = this.#decoder();
        // Streaming holds back an incomplete character, and the empty `decode` below flushes it,
        // so `rest` is nonempty if the run ends in a lone lead byte. The flush also keeps that
        // byte from leaking into the next run, since the decoder is used again.
        let decoded = decoder.decode(bytes, { stream: true });
        const next = source.charCodeAt(tokens.lastIndex);
        const rest = decoder.decode();
        if (rest && next >= 0x40 && next < 0x7f) {
          // The second byte of a character may be written as the letter that it stands for.
          decoded += decoder.decode(Uint8Array.of(bytes.at(-1)!, next));
          tokens.lastIndex++;
        } else decoded += rest;
        this.#text(decoded);
      } else if (text) this.#text(this.#unskipped(text, 1));
      else if (brace === "{") this.#outer.push({ ...this.#scope });
      else if (brace === "}" && this.#closeGroup()) return this.#finish();
    }
    throw new Error("it ends in the middle; it may be truncated");
  }

  /** Whether the group that begins stands in text that is shown. */
  #isInText(): boolean {
    const around = this.#outer.at(-1);
    return around?.destination === "text" && !around.hidden;
  }

  #addNote(kind: NoteKind, blocks: readonly OutlineBlock[]): void {
    const notes = this.#definitions.notes[kind];
    // The flag comes from a `\chftn` in the text before the note; one inside the note sets the
    // nested reader's flag. Clearing it keeps the next note from being counted without a `\chftn`
    // of its own.
    const isCounted = this.#isNoteCounted;
    this.#isNoteCounted = false;
    const number = isCounted ? formatNumber(++notes.count, notes.format) : "";
    const name = `${kind} ${notes.blocks.length}`;
    notes.blocks.push(...noteAtEnd(blocks, number, name));
    const role = { verticalAlign: "superscript", link: `#${name}` } as const;
    addSpan(this.#spans, number, { ...this.#scope, ...role });
  }

  /** Closes the current group, and returns whether it was the outermost one. */
  #closeGroup(): boolean {
    this.#scope = this.#outer.pop() ?? this.#scope;
    this.#toSkip = 0;
    return this.#outer.length === 0;
  }

  #finish(): OutlineBlock[] {
    if (this.#spans.length > 0 || this.#boxed.length > 0) this.#endParagraph();
    return this.#blocks;
  }

  #unskipped(text: string, unit: number): string {
    const skipped = Math.min(this.#toSkip, text.length / unit);
    this.#toSkip -= skipped;
    return text.slice(skipped * unit);
  }

  #text(text: string): void {
    const { destination, hidden, field, link } = this.#scope;
    // Links to other programs are underlined in any document.
    const underline = this.#scope.underline && !leadsOutside(link);
    if (destination === "text" && !hidden)
      addSpan(this.#spans, text, { ...this.#scope, underline });
    // Groups copy the scope shallowly, so this object is shared with the sibling group of the
    // result, where `\fldrslt` reads the finished code.
    if (destination === "code" && field) field.code += text;
    if (destination === "bookmark") this.#bookmarks.push(text.toLowerCase());
    if (destination === "label") this.#label = (this.#label ?? "") + text;
    const { styleNames } = this.#definitions;
    // A name can arrive in several pieces. It keeps its final semicolon, which the heading pattern
    // in `#endParagraph` relies on.
    if (destination === "styles")
      styleNames.set(this.#defined, (styleNames.get(this.#defined) ?? "") + text);
  }

  #control(word: string, value: number | undefined): void {
    const scope = this.#scope;
    const { destination } = scope;
    // The destination of the enclosing group is tested, not the group's own, because the `\*` in
    // `{\*\fldinst` has already set that to skipped. The assignment below undoes it.
    const optional = this.#outer.at(-1)?.destination === "text" && OPTIONAL.get(word);
    if (optional) {
      scope.destination = optional;
      return;
    }
    // Inside a shape a word goes on from here only if it is in `SKIPPED`. `\*` is not, so its
    // group stays a shape and a `\shptxt` deeper in it is still found.
    if (destination === "skipped" || (destination === "shape" && !SKIPPED.has(word))) return;
    const key = SWITCHES.get(word);
    if (key) scope[key] = value !== 0;
    else if (CHARACTERS.has(word)) this.#text(CHARACTERS.get(word)!);
    else if (word === "*" || SKIPPED.has(word)) scope.destination = "skipped";
    else if (word === "listtext" || word === "pntext") scope.destination = "label";
    else if (word === "stylesheet") scope.destination = "styles";
    else if (word === "fonttbl") scope.destination = "fonts";
    else if (word === "shp") scope.destination = "shape";
    else if (word === "ulnone") scope.underline = false;
    else if (HEIGHTS.has(word)) scope.verticalAlign = value === 0 ? undefined : HEIGHTS.get(word);
    else if (word === "plain") {
      // Formatting, hidden state and font go, but the field and link come from the surrounding
      // structure and must survive.
      const { field, link, fallbackLength } = scope;
      this.#scope = { destination, fallbackLength, ...(field && { field }), link };
    } else if (word === "field") scope.field = { code: "" };
    else if (word === "fldrslt" && scope.field)
      scope.link = linkTo(hyperlinkTarget(instructionIn(scope.field.code))) ?? scope.link;
    else if (word === "chftn") this.#isNoteCounted = true;
    else if (/^a?ftnn/.test(word)) {
      const { footnote, endnote } = this.#definitions.notes;
      const notes = word.startsWith("a") ? endnote : footnote;
      notes.format = NOTE_FORMATS.get(word.replace(/^a?ftnn/, "")) ?? "decimal";
    } else if (word === "uc") scope.fallbackLength = Math.max(0, value ?? 1);
    else if (word === "ansicpg") this.#definitions.decoder = decoderFor(value ?? 1252);
    else if (word === "deff") this.#definitions.defaultFont = value;
    else if (`${destination} ${word}` === "fonts f" || `${destination} ${word}` === "styles s")
      this.#defined = value ?? 0;
    else if (word === "f") scope.font = value;
    else if (word === "fcharset" && Object.hasOwn(CHARACTER_SETS, value ?? 1))
      this.#definitions.fonts.set(this.#defined, decoderFor(CHARACTER_SETS[value!]!));
    else if (word === "u") {
      this.#text(String.fromCharCode(value ?? 0));
      this.#toSkip = scope.fallbackLength;
    } else if (destination === "text") this.#structure(word, value);
  }

  #decoder(): TextDecoder {
    const { fonts, defaultFont, decoder } = this.#definitions;
    // The font's character set wins over the document's code page; -1 stands for no font, so the
    // lookup falls through.
    return fonts.get(this.#scope.font ?? defaultFont ?? -1) ?? decoder ?? WESTERN;
  }

  #structure(word: string, value = 0): void {
    if (word === "sect" && this.#spans.length > 0) this.#endParagraph();
    else if (word === "par" || word === "\n" || word === "\r") this.#endParagraph();
    else if (word === "pard") this.#paragraph = {};
    else if (word === "s") this.#paragraph.style = value;
    else if (word === "outlinelevel" && value >= 0 && value < 9)
      this.#paragraph.heading = value + 1;
    else if (word === "ls") this.#paragraph.list = value;
    else if (word === "ilvl") this.#paragraph.level = Math.max(0, value);
    else if (word === "intbl") this.#paragraph.inTable = true;
    else if (word === "rtlpar") this.#paragraph.isRightToLeft = true;
    else if (word === "trowd") this.#merges = [];
    else if (word === "clmrg") this.#isMerged = true;
    else if (word === "cellx") {
      this.#merges.push(this.#isMerged);
      this.#isMerged = false;
    } else if (word === "cell") {
      this.#endParagraph(true);
      const blocks = this.#cell.splice(0);
      // The columns taken so far give the index of this cell. With merges false, true, false, the
      // second cell finds `#merges[1]` set and widens the first to two columns, and the third
      // looks at index 2. The content of a merged cell is dropped.
      const merged = this.#merges[this.#columns()] ? this.#row.at(-1) : undefined;
      if (merged) merged.columns++;
      else this.#row.push({ blocks, columns: 1 });
    } else if (word === "row") {
      // Rows join the table just before them; a paragraph in between starts a new table.
      const last = this.#blocks.at(-1);
      if (last?.kind === "table") last.rows.push(this.#row.splice(0));
      else this.#blocks.push({ kind: "table", rows: [this.#row.splice(0)] });
    }
  }

  #columns(): number {
    return this.#row.reduce((sum, { columns }) => sum + columns, 0);
  }

  #endParagraph(inTable = this.#paragraph.inTable): void {
    const { style, list = 0, level = 0 } = this.#paragraph;
    // The semicolon limits this to names such as `heading 3;`, so `heading 10;` doesn't count. A
    // matching style name takes precedence over `\outlinelevel`.
    const named = /^\s*heading ([1-9]);/i.exec(
      this.#definitions.styleNames.get(style ?? -1) ?? "",
    )?.[1];
    const heading = named ? Number(named) : this.#paragraph.heading;
    const bookmarks = this.#bookmarks;
    this.#bookmarks = [];
    const paragraph: OutlineParagraph = { kind: "paragraph", spans: [], heading, bookmarks };
    // The format repeats a style's formatting in the text, where it would count as emphasis.
    for (const span of this.#spans.splice(0))
      addSpan(paragraph.spans, span.text, { ...span, bold: span.bold && !heading });
    // By the pattern below, `1.`, `a)` and `IV` count as numbered, while `•` and the lone letter
    // `o` are bullets.
    const label = this.#label?.trim();
    if (label)
      paragraph.item = {
        id: list,
        kind: /\d|\w[.) ]|^[A-Z]+$/.test(label) ? "numbered" : "bullet",
        level,
        label,
      };
    this.#label = undefined;
    if (this.#paragraph.isRightToLeft) paragraph.isRightToLeft = true;
    (inTable ? this.#cell : this.#blocks).push(paragraph, ...this.#boxed.splice(0));
  }
}

const WESTERN = new TextDecoder("windows-1252");

function decoderFor(codePage: number): TextDecoder {
  // A code page without an encoding here, such as 437, falls back to 1252.
  const isWindows = codePage === 874 || (codePage >= 1250 && codePage <= 1258);
  return new TextDecoder(CODE_PAGES[codePage] ?? `windows-${isWindows ? codePage : 1252}`);
}
