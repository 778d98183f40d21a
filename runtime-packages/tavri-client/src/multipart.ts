import { randomUUID } from "node:crypto";
import type { Readable } from "node:stream";
import type { RequestBody } from "./exchange.ts";

interface PartOptions {
  filename?: string;
  contentType?: string;
  /** The length of streamed content, if known. */
  byteLength?: number;
}

const LINE_END = "\r\n";

/** A form with texts and files, as one body to send. */
export class MultipartForm {
  readonly #boundary = `form-${randomUUID()}`;
  readonly #pieces: (Uint8Array | Readable)[] = [];
  /** NaN once the form holds a stream of unknown length. */
  #byteLength = 0;

  append(name: string, content: string | Uint8Array | Readable, options: PartOptions = {}): void {
    const { filename, contentType, byteLength } = options;
    const file = filename === undefined ? "" : `; filename="${quoted(filename)}"`;
    const type = contentType === undefined ? "" : `${LINE_END}Content-Type: ${contentType}`;
    const disposition = `Content-Disposition: form-data; name="${quoted(name)}"${file}`;
    this.#add(`--${this.#boundary}${LINE_END}${disposition}${type}${LINE_END}${LINE_END}`);
    this.#add(content, byteLength);
    this.#add(LINE_END);
  }

  #add(content: string | Uint8Array | Readable, streamLength = Number.NaN): void {
    const piece = typeof content === "string" ? Buffer.from(content) : content;
    this.#pieces.push(piece);
    this.#byteLength += piece instanceof Uint8Array ? piece.length : streamLength;
  }

  /** Ends the form. */
  toBody(): RequestBody {
    this.#add(`--${this.#boundary}--${LINE_END}`);
    return {
      contentType: `multipart/form-data; boundary=${this.#boundary}`,
      pieces: this.#pieces,
      byteLength: Number.isNaN(this.#byteLength) ? undefined : this.#byteLength,
    };
  }
}

/** A name as it may stand between quotes in a part's head. */
function quoted(name: string): string {
  return name.replaceAll('"', "%22").replaceAll("\r", "%0D").replaceAll("\n", "%0A");
}
