import { setFlagsFromString } from "node:v8";

/**
 * Patterns written by a model run over every document of a folder and must never block the process.
 * This flag makes V8 switch to its linear engine after too much backtracking. That engine supports
 * no flags, so case is folded in the pattern and the text instead.
 */
setFlagsFromString("--enable-experimental-regexp-engine");
setFlagsFromString("--enable-experimental-regexp-engine-on-excessive-backtracks");

/** A test for texts that hold the pattern. Throws when it is none, or can't run in linear time. */
export function linearPattern(source: string, ignoreCase: boolean): (text: string) => boolean {
  const pattern = ignoreCase ? inLowerCase(source) : source;
  // The flag "l" refuses what the linear method can't do.
  new RegExp(pattern, "l");
  const expression = new RegExp(pattern);
  return (text) => expression.test(ignoreCase ? text.toLowerCase() : text);
}

/**
 * A test for paths that end as a pattern of the shell says: "*" and "?" stand for parts of one name,
 * "**" for any folders, "{a,b}" for either, "[a-c]" for one of these characters. The runtime's own test
 * for such patterns takes hours over one with many stars.
 */
export function pathPattern(glob: string): (path: string) => boolean {
  return linearPattern(`^(?:.*/)?${expressionOf(glob.replace(/^\.\//, ""))}$`, false);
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
  return source.replace(/\\.|[^\\]+/gs, (part) =>
    part.startsWith("\\") ? part : part.toLowerCase(),
  );
}
