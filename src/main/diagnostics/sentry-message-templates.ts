/** The fixed texts that stand for error messages of known forms in a crash report. */

const NODE_ERROR_CODES = [
  ...["ENOENT", "EACCES", "EPERM", "EEXIST", "ENOTDIR", "EISDIR", "EMFILE", "ENFILE", "ENOSPC"],
  ...["EBUSY", "ENOTEMPTY", "EPIPE", "ECONNREFUSED", "ECONNRESET", "ETIMEDOUT", "EADDRINUSE"],
  ...["ENOTFOUND", "EAI_AGAIN"],
];

/** Messages that pass unchanged. */
const EXACT_MESSAGES = [
  "fetch failed",
  "Failed to fetch",
  "Load failed",
  "Network request failed",
  "The operation was aborted",
  "Maximum call stack size exceeded",
];

const GONE_PROCESSES = [
  ...["renderer", "Utility", "Zygote", "Sandbox helper", "GPU", "Pepper Plugin"],
  ...["Pepper Plugin Broker", "Unknown"],
];
const GONE_REASONS = [
  ...["clean-exit", "abnormal-exit", "killed", "crashed", "oom", "launch-failed"],
  "integrity-failure",
];

const HARNESS_CRASH_MESSAGES = {
  exited: "Harness exited unexpectedly",
  unauthorized: "MCP request unauthorized",
  failed: "MCP request failed",
  signIn: "MCP sign-in required",
};

/** Templates by the error's type and, for most, a mark in its message. */
const TYPED_TEMPLATES: [type: string, mark: RegExp, template: string][] = [
  ["SyntaxError", /\bJSON\b/, "Invalid JSON"],
  ["TypeError", / is not a function$/, "Value is not a function"],
  ["TypeError", / is not iterable/, "Value is not iterable"],
  ["ReferenceError", / is not defined$/, "Reference is not defined"],
];

const SCHEMA_ERROR_TYPES = ["ZodError", "$ZodError"];
const SCHEMA_MESSAGE = "Schema validation failed";

const systemError = (code: string) => `System error ${code}`;
const nullishRead = (word: string) => `Cannot read properties of ${word} (reading '*')`;
const nullishWrite = (word: string) => `Cannot set properties of ${word} (setting '*')`;

const TEMPLATES = new Set([
  ...EXACT_MESSAGES,
  ...Object.values(HARNESS_CRASH_MESSAGES),
  SCHEMA_MESSAGE,
  ...TYPED_TEMPLATES.map(([, , template]) => template),
  ...NODE_ERROR_CODES.map(systemError),
  ...["undefined", "null"].flatMap((word) => [nullishRead(word), nullishWrite(word)]),
]);

const PROCESS_GONE = new RegExp(
  `^'(?:${GONE_PROCESSES.join("|")})' process exited with '(?:${GONE_REASONS.join("|")})'$`,
);
const NETWORK_CODE = String.raw`ERR_[A-Z0-9_]{1,60}(?: \(-\d{1,4}\))?`;
const NETWORK_TEMPLATE = new RegExp(`^net::${NETWORK_CODE}$`);
const ERROR_CODE = `(${NODE_ERROR_CODES.join("|")})`;

/** Message forms whose first group is all that the template keeps. */
const MESSAGE_FORMS: [form: RegExp, template: (kept: string) => string][] = [
  [new RegExp(`^(?:net::)?(${NETWORK_CODE})(?: |$)`), (code) => `net::${code}`],
  [/^Cannot read propert(?:y|ies) of (undefined|null) \(reading /, nullishRead],
  [/^Cannot set propert(?:y|ies) of (undefined|null) \(setting /, nullishWrite],
  [new RegExp(String.raw`^(?:[A-Za-z]+ )?${ERROR_CODE}\b`), systemError],
  [new RegExp(`^spawn .* ${ERROR_CODE}$`, "s"), systemError],
];

/** The template for a message of a known form, without its variable parts. */
export function templatedMessage(type: string | undefined, value: string): string | undefined {
  if (SCHEMA_ERROR_TYPES.includes(type ?? "")) return SCHEMA_MESSAGE;
  if (PROCESS_GONE.test(value) || EXACT_MESSAGES.includes(value)) return value;
  for (const [form, template] of MESSAGE_FORMS) {
    const kept = form.exec(value)?.[1];
    if (kept !== undefined) return template(kept);
  }
  return TYPED_TEMPLATES.find(([ofType, mark]) => ofType === type && mark.test(value))?.[2];
}

/** Whether a message is one of the closed set of templates. */
export function isTemplatedMessage(value: string): boolean {
  return TEMPLATES.has(value) || PROCESS_GONE.test(value) || NETWORK_TEMPLATE.test(value);
}

/** The message for a harness that ended with this diagnosis, or without one. */
export function harnessCrashMessage(errorType?: string, httpStatus?: number): string {
  if (errorType === "McpSignInRequiredError") return HARNESS_CRASH_MESSAGES.signIn;
  if (errorType !== "StreamableHTTPError") return HARNESS_CRASH_MESSAGES.exited;
  return httpStatus === 401 ? HARNESS_CRASH_MESSAGES.unauthorized : HARNESS_CRASH_MESSAGES.failed;
}
