/*
 * Checks the two ways in which an error message is made fit to send: a fixed template for a known
 * form, and pattern redaction for other text. Each row pairs an input with its exact result, and
 * that result is then put to the module's own predicate, which the whitelist asks again before it
 * keeps a message. A new template or replacement text therefore has to satisfy both functions, or
 * the whitelist would replace it with the omission text.
 */
import { expect, test } from "vitest";
import { isRedactedMessage, redactedMessage } from "./sentry-message-redaction.ts";
import { isTemplatedMessage, templatedMessage } from "./sentry-message-templates.ts";

test.each([
  ["ZodError", "[{ path: Merger }]", "Schema validation failed"],
  ["Error", "'GPU' process exited with 'oom'", "'GPU' process exited with 'oom'"],
  ["Error", "ERR_ABORTED (-3) loading 'kyr-app://a'", "net::ERR_ABORTED (-3)"],
  [
    "Error",
    "Cannot read property of null (reading 'x')",
    "Cannot read properties of null (reading '*')",
  ],
  ["Error", "ENOENT: no such file, open '/a'", "System error ENOENT"],
  ["Error", "connect ECONNREFUSED 10.0.0.1:80", "System error ECONNREFUSED"],
  ["Error", "spawn /my tools/x EACCES", "System error EACCES"],
  ["SyntaxError", '"Merger" is not valid JSON', "Invalid JSON"],
  ["TypeError", "a.b is not a function", "Value is not a function"],
  ["TypeError", "a is not iterable (cannot)", "Value is not iterable"],
  ["ReferenceError", "a is not defined", "Reference is not defined"],
])("%s: %s has a template", (type, message, template) => {
  expect(templatedMessage(type, message)).toBe(template);
  expect(isTemplatedMessage(template)).toBe(true);
});

// Near misses: the "is not a function" template needs the type TypeError, ENOENTS has no word
// boundary after the code, and a network code must be followed by a space or the end, not a colon.
test.each(["a.b is not a function", "ENOENTS", "ERR_X: Merger"])("%s has none", (message) => {
  expect(templatedMessage("Error", message)).toBeUndefined();
  expect(isTemplatedMessage(message)).toBe(false);
});

// The row with 978 spaces is 1001 characters long, one over the input limit. The cut splits
// "Planning", so the whole possible name "Big Merger Plannin" goes and "see" stays. In ".env"
// nothing precedes the dot, so no file rule matches, and the final check omits the message.
test.each([
  [
    `can't open 'a b', "c", \`d\` or ‘e’`,
    `can't open '<value>', "<value>", \`<value>\` or “<value>”`,
  ],
  ['no "Merger plan', 'no "<value>'],
  ["no 'Merger plan", "no '<value>"],
  ["no “Merger plan", "no “<value>"],
  ["sent Bearer abc and api-key: xyz\nthen", "sent Bearer <token> and api-key=<token> then"],
  ["at https://a.example/My Merger Plan failed", "at <url> failed"],
  ["a%20b ada@firm x?user=ada", "<encoded> <email> x?<query>"],
  ["open /Users/ada/Plan for the Big Merger ENOENT", "open <path> ENOENT"],
  ["open C:\\Plans: Denied", "open <path> Denied"],
  ["open ／home／ada", "open <path>"],
  ["cannot read Report of the Quarter.docx today", "cannot read <file> today"],
  ["open(Quarterly Report.docx) failed", "<file>) failed"],
  ["ERR_HTTP2_NOT_RESOLVED job a1b2c3d4e5f6", "ERR_HTTP2_NOT_RESOLVED job <token>"],
  [`${"x".repeat(40)} call +1 (555) 010-99`, "<token> call <number>"],
  ["hidden .env", "[message omitted]"],
  [`${" ".repeat(978)}see Big Merger Planning`, "see"],
  ["so ".repeat(99), "so ".repeat(67).slice(0, 200)],
  ["The folder is gone.", "The folder is gone."],
  // Rows of words that could each begin the name of a file.
  [`Row${" X4Y8Z2".repeat(8)} is missing`, `Row${" X4Y8Z2".repeat(8)} is missing`],
  ["CONFIDENTIALITY AGREEMENT ".repeat(4), "CONFIDENTIALITY AGREEMENT ".repeat(4).trim()],
])("redaction settles on what is safe, case %#", (message, expected) => {
  expect(redactedMessage(message)).toBe(expected);
  // The expected text must be a fixed point: a replacement that a later pass would change again
  // could not get through the whitelist.
  expect(isRedactedMessage(expected)).toBe(true);
});
