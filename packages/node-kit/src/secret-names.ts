const words = (list: string) => list.split(" ");

/** Words that name a secret wherever they stand in a name. */
export const SECRET_WORDS = words(
  "secret secrets token password passwd passphrase credential credentials authorization cookie cookies apikey secretkey privatekey",
);
const SECRET_SUFFIXES = words(
  "password passwd passphrase secret token apikey secretkey privatekey",
);
/** Words that make "key" a secret. */
const KEY_QUALIFIERS = words(
  "api secret access private encryption signing client master auth session license service",
);
/** Words that make "pass" and "pwd" a secret. */
const PASS_QUALIFIERS = words(
  "db database user admin root mysql postgres pg smtp ftp redis ldap proxy app login sudo mail wifi keystore",
);
/** Last words of names that only describe a secret, such as `token_count`. */
const DESCRIPTIVE_TAILS = words(
  "type types count limit length url uri endpoint expiry expires ttl name id path file policy hint reset usage usages",
);

/**
 * Whether a key or variable of this name holds a secret. This is the one rule for traces and logs;
 * some of them also leave out other values.
 */
export function isSecretName(name: string): boolean {
  const parts = name
    .split(/[^A-Za-z0-9]+|(?<=[a-z0-9])(?=[A-Z])/)
    .filter(Boolean)
    .map((part) => part.toLowerCase());
  if (parts.length > 1 && DESCRIPTIVE_TAILS.includes(parts.at(-1)!)) return false;
  const hasOneOf = (list: string[]) => parts.some((part) => list.includes(part));
  return (
    hasOneOf(SECRET_WORDS) ||
    parts.some((part) => SECRET_SUFFIXES.some((suffix) => part.endsWith(suffix))) ||
    (hasOneOf(["key"]) && hasOneOf(KEY_QUALIFIERS)) ||
    (hasOneOf(["pass", "pwd"]) && hasOneOf(PASS_QUALIFIERS))
  );
}
