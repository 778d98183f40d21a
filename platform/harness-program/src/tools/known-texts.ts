import { createHash } from "node:crypto";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";

/**
 * What the agent knows to stand in text files, so that it never writes over what somebody else has
 * written since it looked.
 */
export class KnownTexts {
  readonly #hashes = new Map<string, string>();

  /** Passes a file's bytes on; once they have all been taken, the agent knows the file. */
  async *watch(
    path: string,
    pieces: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  ): AsyncGenerator<Uint8Array> {
    const hash = createHash("sha256");
    for await (const piece of pieces) {
      hash.update(piece);
      yield piece;
    }
    this.#hashes.set(path, hash.digest("hex"));
  }

  /** The agent has written this. */
  set(path: string, content: string): void {
    this.#hashes.set(path, sha256Hex(content));
  }

  isCurrent(path: string, content: Uint8Array): boolean {
    return this.#hashes.get(path) === sha256Hex(content);
  }
}
