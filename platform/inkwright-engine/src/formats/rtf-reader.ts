import {
  addSpan,
  type Emphasis,
  type OutlineBlock,
  type OutlineParagraph,
  type Span,
} from "./outline.ts";

/** What a group inherits from the one around it. */
interface Scope extends Emphasis {
  destination: "text" | "label" | "styles" | "skipped";
  hidden?: boolean;
  /** How many characters follow each `\u` for readers that don't know it. */
  fallbackLength: number;
}

interface ParagraphState {
  style?: number;
  heading?: number;
  list?: number;
  level?: number;
  inTable?: boolean;
}

const TOKEN =
  /\\([a-z]+)(-?\d+)? ?|((?:\\'[\da-f]{2})+)|\\([\s\S])|([{}])|([^\\{}\r\n]+)|[\r\n]+/giy;

const SKIPPED = new Set(
  "fonttbl colortbl info pict object header headerl headerr headerf footer footerl footerr footerf footnote fldinst listtable listoverridetable nonshppict nonesttables shp xe tc".split(
    " ",
  ),
);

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

const SWITCHES = new Map<string, keyof Emphasis | "hidden">([
  ["b", "bold"],
  ["i", "italic"],
  ["ul", "underline"],
  ["uldb", "underline"],
  ["strike", "strikeout"],
  ["v", "hidden"],
  ["deleted", "hidden"],
]);

const CODE_PAGES: Record<number, string> = {
  932: "shift_jis",
  936: "gbk",
  949: "euc-kr",
  950: "big5",
  10000: "macintosh",
  65001: "utf-8",
};

/** Reads the paragraphs, headings, emphasis, lists and tables of an RTF file. */
export function readRtf(bytes: Uint8Array): OutlineBlock[] {
  const source = new TextDecoder("windows-1252").decode(bytes);
  if (!source.trimStart().startsWith("{\\rtf")) throw new Error("it is not an RTF document");
  return new RtfReader().read(source);
}

class RtfReader {
  readonly #blocks: OutlineBlock[] = [];
  readonly #outer: Scope[] = [];
  readonly #styleNames = new Map<number, string>();
  #scope: Scope = { destination: "text", fallbackLength: 1 };
  #paragraph: ParagraphState = {};
  readonly #spans: Span[] = [];
  #label: string | undefined;
  readonly #cell: OutlineBlock[] = [];
  readonly #row: OutlineBlock[][] = [];
  #definedStyle = 0;
  #toSkip = 0;
  #decoder = new TextDecoder("windows-1252");

  read(source: string): OutlineBlock[] {
    const tokens = new RegExp(TOKEN);
    for (let token = tokens.exec(source); token; token = tokens.exec(source)) {
      const [, word, number, hex, symbol, brace, text] = token;
      if (word === "bin") tokens.lastIndex += Math.max(0, Number(number ?? 0));
      else if (word ?? symbol)
        this.#control((word ?? symbol)!, number === undefined ? undefined : Number(number));
      else if (hex)
        this.#text(
          this.#decoder.decode(Uint8Array.fromHex(this.#unskipped(hex, 4).replaceAll("\\'", ""))),
        );
      else if (text) this.#text(this.#unskipped(text, 1));
      else if (brace === "{") this.#outer.push({ ...this.#scope });
      else if (brace === "}" && this.#closeGroup()) return this.#finish();
    }
    throw new Error("it ends in the middle; it may be truncated");
  }

  /** Closes the current group, and returns whether it was the outermost one. */
  #closeGroup(): boolean {
    this.#scope = this.#outer.pop() ?? this.#scope;
    this.#toSkip = 0;
    return this.#outer.length === 0;
  }

  #finish(): OutlineBlock[] {
    if (this.#spans.length > 0) this.#endParagraph();
    return this.#blocks;
  }

  #unskipped(text: string, unit: number): string {
    const skipped = Math.min(this.#toSkip, text.length / unit);
    this.#toSkip -= skipped;
    return text.slice(skipped * unit);
  }

  #text(text: string): void {
    const { destination, hidden } = this.#scope;
    if (destination === "text" && !hidden) addSpan(this.#spans, text, this.#scope);
    if (destination === "label") this.#label = (this.#label ?? "") + text;
    if (destination === "styles")
      this.#styleNames.set(
        this.#definedStyle,
        (this.#styleNames.get(this.#definedStyle) ?? "") + text,
      );
  }

  #control(word: string, value: number | undefined): void {
    const scope = this.#scope;
    if (scope.destination === "skipped") return;
    const key = SWITCHES.get(word);
    if (key) scope[key] = value !== 0;
    else if (CHARACTERS.has(word)) this.#text(CHARACTERS.get(word)!);
    else if (word === "*" || SKIPPED.has(word)) scope.destination = "skipped";
    else if (word === "listtext" || word === "pntext") scope.destination = "label";
    else if (word === "stylesheet") scope.destination = "styles";
    else if (word === "ulnone") scope.underline = false;
    else if (word === "plain")
      this.#scope = { destination: scope.destination, fallbackLength: scope.fallbackLength };
    else if (word === "uc") scope.fallbackLength = Math.max(0, value ?? 1);
    else if (word === "ansicpg") this.#decoder = decoderFor(value ?? 1252);
    else if (word === "s" && scope.destination === "styles") this.#definedStyle = value ?? 0;
    else if (word === "u") {
      this.#text(String.fromCharCode(value ?? 0));
      this.#toSkip = scope.fallbackLength;
    } else if (scope.destination === "text") this.#structure(word, value);
  }

  #structure(word: string, value = 0): void {
    if (word === "par" || word === "\n" || word === "\r") this.#endParagraph();
    else if (word === "pard") this.#paragraph = {};
    else if (word === "s") this.#paragraph.style = value;
    else if (word === "outlinelevel" && value >= 0 && value < 9)
      this.#paragraph.heading = value + 1;
    else if (word === "ls") this.#paragraph.list = value;
    else if (word === "ilvl") this.#paragraph.level = Math.max(0, value);
    else if (word === "intbl") this.#paragraph.inTable = true;
    else if (word === "cell") {
      this.#endParagraph(true);
      this.#row.push(this.#cell.splice(0));
    } else if (word === "row") {
      const last = this.#blocks.at(-1);
      if (last?.kind === "table") last.rows.push(this.#row.splice(0));
      else this.#blocks.push({ kind: "table", rows: [this.#row.splice(0)] });
    }
  }

  #endParagraph(inTable = this.#paragraph.inTable): void {
    const { style, list = 0, level = 0 } = this.#paragraph;
    const named = /^\s*heading ([1-9]);/i.exec(this.#styleNames.get(style ?? -1) ?? "")?.[1];
    const heading = named ? Number(named) : this.#paragraph.heading;
    const paragraph: OutlineParagraph = { kind: "paragraph", spans: [], heading };
    // The format repeats a style's formatting in the text, where it would count as emphasis.
    for (const span of this.#spans.splice(0))
      addSpan(paragraph.spans, span.text, { ...span, bold: span.bold && !heading });
    const label = this.#label?.trim();
    if (label)
      paragraph.item = {
        id: list,
        kind: /\d|\w[.) ]|^[A-Z]+$/.test(label) ? "numbered" : "bullet",
        level,
        label,
      };
    this.#label = undefined;
    (inTable ? this.#cell : this.#blocks).push(paragraph);
  }
}

function decoderFor(codePage: number): TextDecoder {
  const isWindows = codePage === 874 || (codePage >= 1250 && codePage <= 1258);
  return new TextDecoder(CODE_PAGES[codePage] ?? `windows-${isWindows ? codePage : 1252}`);
}
