import { describeError } from "@kyr/agent-protocol/errors.ts";

/** The value of a JSON text. `source` begins the message of a failure: it says what the text is. */
export function parseJson(text: string, source: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(`${source} is not valid JSON: ${describeError(error)}`, { cause: error });
  }
}
