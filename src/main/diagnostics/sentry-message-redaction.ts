import { SECRET_WORDS } from "@kyr/node-kit/secret-names.ts";

/** Removes possible personal data from an error message that has no template. */

/** Stands for a message that can't be made safe. */
export const OMITTED = "[message omitted]";

const LIMIT = 200;
const INPUT_LIMIT = 1000;
const MAX_PASSES = 4;

const { raw } = String;

const VALUE = raw`[^\s'"\x60<>()[\]{},;]`;
/** A run of value characters, from its start. */
const VALUES = `(?<!${VALUE})${VALUE}*`;
const SEPARATOR = raw`[/\\\u2215\u2216\u2044\u29F8]`;
const DOTTED = raw`[.\u3002][\p{L}\p{N}]`;
const SMALL_WORD = "(?:for|of|and|the|by|from|in|on|at|to|with)";
const CAPITALISED = raw`[\p{Lu}\p{N}\p{P}]\S*`;
/**
 * The first word may be glued to others, as in "open(Quarterly Report.docx)". A word matches in one
 * way only, or a row of them would be tried in all combinations.
 */
const NAME_WORD = raw`(?:(?=\p{P}|\S*[\p{Lu}\p{N}])\S+|${SMALL_WORD})`;
/** A word in capitals, a code or a number ends a name. */
const TAIL_WORD = raw`(?![(-]|[\p{Lu}\p{N}_]+(?:[\s),.;:]|$))${CAPITALISED}`;
/** Extends a path match over the remaining words of a file or folder name that contains spaces. */
const NAME_TAIL = raw`(?:(?<![:.,;])(?:\s+${SMALL_WORD}){0,2}\s+${TAIL_WORD}){0,8}`;
/** Where an apostrophe opens a quotation, unlike in "can't". */
const OPENING = raw`(?<![\p{L}\p{N}>])`;
/** Wider than the names of secrets, because a message is prose. */
const CREDENTIAL_WORD = [...SECRET_WORDS, "pwd", "key", "auth", "signature", "sig", "session"].join(
  "|",
);

const pattern = (source: string) => new RegExp(source, "gu");

/** Applied in this order, each to the result of the one before. */
const RULES: [RegExp, string][] = [
  [/[\p{Cc}\p{Cf}\u2028\u2029]/gu, " "],
  [pattern(`${OPENING}'[^']*'`), "'<value>'"],
  [/"[^"]*"/g, '"<value>"'],
  [/`[^`]*`/g, "`<value>`"],
  [/[‘“][^’”]*[’”]/g, "“<value>”"],
  // Quotations that are still open at the end.
  [pattern(`${OPENING}(['‘])(?!<value>)[^'’]*$`), "$1<value>"],
  [/(?<!>)(["`])(?!<value>)(?:(?!\1).)*$/, "$1<value>"],
  [/(?<!>)“(?!<value>)[^”]*$/, "“<value>"],
  [/\b(bearer|basic)\s+\S+/gi, "$1 <token>"],
  [new RegExp(raw`\b([a-z_-]*(?:${CREDENTIAL_WORD})s?)\s*[:=]\s*\S+`, "gi"), "$1=<token>"],
  [pattern(raw`\b[A-Za-z][A-Za-z0-9+.-]*://${VALUE}*${NAME_TAIL}`), "<url>"],
  [pattern(`${VALUES}%[0-9A-Fa-f]{2}${VALUE}*`), "<encoded>"],
  [pattern(`${VALUES}@${VALUE}*`), "<email>"],
  [pattern(`[?&]${VALUE}*=${VALUE}*`), "?<query>"],
  [pattern(`${VALUES}${SEPARATOR}${VALUE}*${NAME_TAIL}`), "<path>"],
  [pattern(raw`(?<!\S)(?:${NAME_WORD}\s+){0,8}\S+${DOTTED}${VALUE}*`), "<file>"],
  // An identifier of letters and digits, unless it is a constant such as ERR_HTTP2_ERROR.
  [/\b(?![A-Z0-9]*_[A-Z0-9_]*\b)(?=[\w-]*\d)(?=[\w-]*[A-Za-z])[\w-]{12,}\b/g, "<token>"],
  [/\b[\w-]{40,}\b/g, "<token>"],
  [/\+?\d(?:[\s().-]*\d){6,}/g, "<number>"],
];

/** Matches a word that truncation has split, with the name that it may belong to. */
const CUT_TAIL = new RegExp(raw`(?:\s+${NAME_WORD})*\s*\S*$`, "u");
const UNSAFE = new RegExp(`${SEPARATOR}|@|${DOTTED}`, "u");

/** Redacts until nothing changes; a text that does not settle, or stays unsafe, is omitted. */
export function redactedMessage(value: string): string {
  const input =
    value.length > INPUT_LIMIT ? value.slice(0, INPUT_LIMIT).replace(CUT_TAIL, "") : value;
  let text = input.normalize("NFKC");
  for (let pass = 0; pass < MAX_PASSES; pass++) {
    const redacted = redactOnce(text);
    if (redacted === text) return UNSAFE.test(text) ? OMITTED : text;
    text = redacted;
  }
  return OMITTED;
}

/** Whether redaction leaves a text as it is. */
export function isRedactedMessage(value: string): boolean {
  return redactedMessage(value) === value;
}

function redactOnce(value: string): string {
  return RULES.reduce((text, [rule, replacement]) => text.replace(rule, replacement), value)
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, LIMIT);
}
