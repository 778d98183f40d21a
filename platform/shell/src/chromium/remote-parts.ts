import type { WindowDocument } from "../frame-page/window-document.ts";

/** A call of an operation of the window's document. */
export interface RemoteCall {
  part: string;
  operation: string;
  values: unknown[];
}

/** Stand-ins for the parts of the window's document, which pass on each call. */
export function remoteParts(run: (call: RemoteCall) => void): WindowDocument {
  const part = (name: string) =>
    new Proxy(
      {},
      {
        get:
          (_, operation) =>
          (...values: unknown[]) =>
            run({ part: name, operation: String(operation), values }),
      },
    );
  return new Proxy({}, { get: (_, name) => part(String(name)) }) as WindowDocument;
}

/** The expression that makes a call in the document. */
export function expressionOf({ part, operation, values }: RemoteCall): string {
  return `kyrWindow.${part}.${operation}(${values.map((value) => JSON.stringify(value)).join(", ")})`;
}
