import type { WindowDocument } from "../frame-page/window-document.ts";

/** Stand-ins for the parts of the window's document, which pass each call to `run` as an expression. */
export function remoteParts(run: (expression: string) => void): WindowDocument {
  const part = (name: string) =>
    new Proxy(
      {},
      {
        get:
          (_, operation) =>
          (...values: unknown[]) =>
            run(callOf(name, String(operation), values)),
      },
    );
  return new Proxy({}, { get: (_, name) => part(String(name)) }) as WindowDocument;
}

/** An expression that calls an operation of the window's document. */
export function callOf(part: string, operation: string, values: unknown[]): string {
  return `kyrWindow.${part}.${operation}(${values.map((value) => JSON.stringify(value)).join(", ")})`;
}
