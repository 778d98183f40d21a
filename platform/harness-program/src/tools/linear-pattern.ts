import { describeError } from "@kyr/agent-protocol/errors.ts";
import { RE2JS } from "re2js";

/** Yields where each match in a text starts and ends. */
export type Finder = (text: string) => Generator<[start: number, end: number], void>;

/**
 * Compiles a search pattern. A model writes it and it runs over every document of a folder, so it is
 * left to RE2, which takes linear time for any pattern. Throws for what RE2 can't do.
 */
export function linearPattern(source: string, ignoreCase: boolean): Finder {
  const flags = RE2JS.LOOKBEHINDS | (ignoreCase ? RE2JS.CASE_INSENSITIVE : 0);
  const pattern = compile(withAllLetters(searchable(withPlainCharacters(source))), flags);
  return function* (text) {
    const searched = searchable(text);
    // Much faster than looking for the place of a match.
    if (!pattern.test(searched)) return;
    const matcher = pattern.matcher(searched);
    while (matcher.find()) yield [matcher.start(), matcher.end()];
  };
}

function compile(source: string, flags: number): RE2JS {
  if (BOUNDARY_AT_OTHER_LETTER.test(source)) {
    throw new Error("\\b works only beside the letters a to z: leave it out beside others.");
  }
  try {
    return RE2JS.compile(source, flags);
  } catch (error) {
    const reason = describeError(error).replace("error parsing regexp: ", "");
    throw new Error(
      `Invalid regular expression: ${reason}. It is read as RE2, which has no lookahead and no back-references.`,
    );
  }
}

/**
 * Writes every other space as a plain one, because RE2's \s doesn't know them, and "İ" as "I", because
 * RE2 knows no small letter for it. The text keeps its length, so that offsets stay valid.
 */
function searchable(text: string): string {
  return text.replace(/[^\S\t\n\r ]/g, " ").replaceAll("İ", "I");
}

/** Writes "\u00a7" and "\§" as "§". RE2 doesn't know these escapes. */
function withPlainCharacters(source: string): string {
  return source.replace(/\\(?:u([\da-f]{4})|(.))/gisu, (part, code?: string, escaped = "") => {
    if (code) return RE2JS.quote(String.fromCharCode(Number.parseInt(code, 16)));
    return /\p{ASCII}/u.test(escaped) ? part : escaped;
  });
}

const BOUNDARY_AT_OTHER_LETTER = /\\b(?!\p{ASCII})\p{L}|(?!\p{ASCII})\p{L}\\b/u;
/** A class without an end is matched too, so that what follows is read only once. */
const ESCAPE_OR_CLASS = /\\.|\[\^?\]?(?:\[:\^?\w+:\]|\\.|[^\]\\])*(?:\]|\\?$)/gs;
const WORD_CHARACTERS = "\\w\\p{L}\\p{M}\\p{N}";

/** Makes \w match the letters of all languages, of which RE2 leaves out all but a to z. */
function withAllLetters(source: string): string {
  return source.replace(ESCAPE_OR_CLASS, (part) => {
    if (part === "\\w") return `[${WORD_CHARACTERS}]`;
    if (part === "\\W") return `[^${WORD_CHARACTERS}]`;
    if (!part.startsWith("[")) return part;
    return part.replace(/\\./gs, (inner) => (inner === "\\w" ? WORD_CHARACTERS : inner));
  });
}

/**
 * Compiles a shell glob into a test on the end of a path: "*" and "?" stand for parts of one name,
 * "**" for any folders, "{a,b}" for either, "[a-c]" for one of these characters. Accents match however
 * they are encoded. The runtime's own glob matcher takes hours on a pattern with many stars.
 */
export function pathPattern(glob: string): (path: string) => boolean {
  const expression = expressionOf(glob.normalize().replace(/^\.\//, ""));
  const find = linearPattern(`^(?:.*/)?${expression}$`, false);
  return (path) => !find(path.normalize()).next().done;
}

const GLOB_PARTS = /\{([^{}]*)\}|\[(!?)([^\]/]+)\]|\*\*\/|\*\*|./gs;
const WILDCARDS: Record<string, string> = {
  "**/": "(?:.*/)?",
  "**": ".*",
  "*": "[^/]*",
  "?": "[^/]",
};

function expressionOf(glob: string): string {
  return glob.replace(GLOB_PARTS, (part, choices?: string, not?: string, characters?: string) => {
    if (choices !== undefined) return `(?:${choices.split(",").map(expressionOf).join("|")})`;
    if (!characters) return WILDCARDS[part] ?? RE2JS.quote(part);
    return `[${not ? "^/" : ""}${characters.replace(/[\\^[]/g, "\\$&")}]`;
  });
}
