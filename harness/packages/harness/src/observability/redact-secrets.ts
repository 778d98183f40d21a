import { isSecretName } from "@kyr/node-kit/secret-names.ts";

/** Stands for a secret. */
export const REDACTED = "[REDACTED]";

/** Secrets that are known by their form alone. */
const SECRET_VALUES = [
  /-----BEGIN [A-Z ]{0,40}PRIVATE KEY[A-Z ]{0,40}-----.*?(?:-----END [A-Z ]{0,40}PRIVATE KEY[A-Z ]{0,40}-----|$)/gs,
  // Tavri
  /\btvr_(?:live|test)_[A-Za-z0-9]{16,}/g,
  // GitHub, GitLab
  /\b(?:gh[pousr]_[A-Za-z0-9]{30,}|github_pat_\w{30,}|glpat-[\w-]{20,})/g,
  // AWS
  /\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/g,
  // Google
  /\b(?:AIza[\w-]{35}|ya29\.[\w-]{20,})/g,
  // Slack
  /\bxox[abprs]-[A-Za-z0-9-]{10,}|https:\/\/hooks\.slack\.com\/services\/[A-Za-z0-9/]+/g,
  // Stripe
  /\b[sr]k_(?:live|test)_[A-Za-z0-9]{16,}/g,
  // Hugging Face, npm
  /\b(?:hf_[A-Za-z0-9]{30,}|npm_[A-Za-z0-9]{36})\b/g,
];

/**
 * These also match texts that are none, and a second look decides. So such a text is read once, and
 * not again from each place in it that looks like a start.
 */
const WEB_TOKEN = /\beyJ[\w-]{10,}(\.eyJ[\w-]{10,}\.[\w-]{10,})?/g;
/** OpenAI, Anthropic. */
const MODEL_KEY = /\bsk-[\w-]{20,}/g;

/** Secrets that are known by what comes before them, which is the first group and stays. */
const HEADER_LINE =
  /(\b(?:(?:proxy-)?authorization|(?:set-)?cookie|x-api-key)\s*(?:["']\s*)?:\s*)(?![\s"']|\\["']).+/gi;
const URL_PASSWORD = /(:\/\/(?<=[A-Za-z][A-Za-z0-9+.-]*:\/\/)[^\s:/@]*:)[^\s@/]+(?=@)/g;
const SECRET_FLAG =
  /((?<![a-z0-9-])-[a-z0-9-]*(?:password|passwd|token|secret|api-?key)[ =])(?:"[^"]*"|'[^']*'|\S+)/gi;
const USER_FLAG = /(\s-u\s+(?!\d+:\d+(?:\s|$))[^\s:]+:)\S+/gi;

const AUTHORIZATION_SCHEME = /\b(Bearer|Basic|token)\s+(?=[\w.~+/=-]*\d)[\w.~+/=-]{16,}/g;

const NAME_AND_SEPARATOR = /(?<![\w.-])([\w.-]{1,80})\\?["']?\]?\s*(?::>|=>|[:=])\s*/g;
/** The group that has matched, if any, is the value's quoting. */
const VALUE =
  /(\\")[^"\\\r\n]*\\"|(")(?:[^"\\\r\n]|\\.)*"|(')[^'\r\n]*'|[^\s"'&,;}[\\][^\s"'&,;}\\]{2,}/y;

/** Replaces the secrets in a text, whatever its length. */
export function redactSecrets(text: string): string {
  const keepingLead = `$1${REDACTED}`;
  return redactNamedValues(
    SECRET_VALUES.reduce((result, form) => result.replace(form, REDACTED), text)
      .replace(WEB_TOKEN, (found, isWhole) => (isWhole ? REDACTED : found))
      .replace(MODEL_KEY, (found) => (/\d/.test(found) ? REDACTED : found))
      .replace(HEADER_LINE, keepingLead)
      .replace(AUTHORIZATION_SCHEME, `$1 ${REDACTED}`)
      .replace(URL_PASSWORD, keepingLead)
      .replace(SECRET_FLAG, keepingLead)
      .replace(USER_FLAG, keepingLead),
  );
}

/** The value of a harmless name is searched too: it may be a command, an address or JSON text. */
function redactNamedValues(text: string): string {
  let result = "";
  let copied = 0;
  for (const named of text.matchAll(NAME_AND_SEPARATOR)) {
    if (named.index < copied || !isSecretName(named[1]!)) continue;
    const start = named.index + named[0].length;
    VALUE.lastIndex = start;
    const value = VALUE.exec(text);
    if (!value) continue;
    const quote = value[1] ?? value[2] ?? value[3] ?? "";
    result += text.slice(copied, start) + quote + REDACTED + quote;
    copied = VALUE.lastIndex;
  }
  return result + text.slice(copied);
}
