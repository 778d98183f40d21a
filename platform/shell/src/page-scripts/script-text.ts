/**
 * The shell's own scripts are functions of this code that run in pages: their source text is sent
 * there. Such a function uses its arguments and what every page has, and nothing else of its module.
 */

// biome-ignore lint/suspicious/noExplicitAny: any function can be written as text.
type AnyFunction = (...args: any[]) => unknown;

/**
 * An expression that calls a function with one record: functions in it travel as text themselves,
 * everything else as JSON.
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
