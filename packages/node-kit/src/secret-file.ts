import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { hasCode } from "./files.ts";

/**
 * The JSON value of a settings file that may hold secrets; undefined when there is no such file.
 * A syntax error names the file and the place, never the text around it.
 */
export function readSecretJson(file: string): unknown {
  let text: string;
  try {
    text = readFileSync(file, "utf8");
  } catch (error) {
    if (hasCode(error, "ENOENT")) return undefined;
    throw error;
  }
  return parseSecretJson(text, file);
}

/** Parses JSON that may hold secrets. `source` says in a syntax error where the text is from. */
export function parseSecretJson(text: string, source: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    // No `cause`: the original error may quote a secret.
    throw new SyntaxError(`${source}: ${withoutExcerpt((error as Error).message)}`);
  }
}

/** The parser quotes the text around some errors, which may be a key. */
function withoutExcerpt(message: string): string {
  return message.replace(/,? ?(?:\.{3})?".*"(?:\.{3})? is not valid JSON$/s, " in JSON");
}

/** Writes an indented JSON file for secrets (see `replacePrivateFile`), and its folder if need be. */
export function writeSecretJson(file: string, value: unknown, writer?: string | number): void {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  replacePrivateFile(file, `${JSON.stringify(value, null, 2)}\n`, writer);
}

/**
 * Replaces a file that only its owner may read, in one step: a reader sees the old or the new
 * content, and a failure leaves the old. `writer` makes the name of the temporary file unique.
 */
export function replacePrivateFile(
  file: string,
  text: string,
  writer: string | number = randomUUID(),
): void {
  const temporary = `${file}.${writer}.tmp`;
  try {
    writeFileSync(temporary, text, { mode: 0o600, flush: true });
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
