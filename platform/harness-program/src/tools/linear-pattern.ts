import { setFlagsFromString } from "node:v8";

/**
 * Patterns written by a model run over every document of a folder and must never block the process.
 * This flag makes V8 switch to its linear engine after too much backtracking. That engine supports
 * no flags, so case is folded in the pattern and the text instead.
 */
setFlagsFromString("--enable-experimental-regexp-engine");
setFlagsFromString("--enable-experimental-regexp-engine-on-excessive-backtracks");

/** Yields where each match in a text starts and ends. */
export type Finder = (text: string) => Generator<[start: number, end: number], void>;

/** Compiles a search pattern. Throws when it is invalid or can't run in linear time. */
export function linearPattern(source: string, ignoreCase: boolean): Finder {
  const pattern = ignoreCase ? inLowerCase(source) : source;
  // The "l" flag rejects patterns that can't run in linear time.
  new RegExp(pattern, "l");
  const expression = new RegExp(pattern, "g");
  return function* (text) {
    const searched = ignoreCase ? folded(text) : text;
    for (let from = 0; from <= searched.length; ) {
      expression.lastIndex = from;
      const match = expression.exec(searched);
      if (!match) return;
      const end = match.index + match[0].length;
      yield [match.index, end];
      from = Math.max(end, match.index + 1);
    }
  };
}

/**
 * Lower-cases a text without changing its length, so that offsets stay valid. Only "İ" would become
 * two characters.
 */
function folded(text: string): string {
  return text.replaceAll("İ", "i").toLowerCase();
}

/**
 * Compiles a shell glob into a test on the end of a path: "*" and "?" stand for parts of one name,
 * "**" for any folders, "{a,b}" for either, "[a-c]" for one of these characters. The runtime's own
 * glob matcher takes hours on a pattern with many stars.
 */
export function pathPattern(glob: string): (path: string) => boolean {
  const find = linearPattern(`^(?:.*/)?${expressionOf(glob.replace(/^\.\//, ""))}$`, false);
  return (path) => !find(path).next().done;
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
    if (!characters) return WILDCARDS[part] ?? RegExp.escape(part);
    return `[${not ? "^/" : ""}${characters.replace(/[\\^[]/g, "\\$&")}]`;
  });
}

/** Escapes stay as they are: \S is not \s. */
function inLowerCase(source: string): string {
  return source.replace(/\\.|[^\\]+/gs, (part) => (part.startsWith("\\") ? part : folded(part)));
}
