/**
 * The shell's page scripts are ordinary functions that are injected as source text. Such a function
 * may use its arguments and the page's globals, but nothing else of its module.
 */

// biome-ignore lint/suspicious/noExplicitAny: any function can be written as text.
type AnyFunction = (...args: any[]) => unknown;

/**
 * Returns an expression that calls a function with one options object. Options that are functions
 * are written as source text, all others as JSON.
 */
export function callText<Options extends object>(
  script: (options: Options) => unknown,
  options: Options,
): string {
  const members = Object.entries(options).map(([name, value]) => {
    const text = typeof value === "function" ? String(value as AnyFunction) : jsonText(value);
    return `${JSON.stringify(name)}: ${text}`;
  });
  return `(${script})({${members.join(",\n")}})`;
}

function jsonText(value: unknown): string {
  return JSON.stringify(value) ?? "undefined";
}
