import { randomUUID } from "node:crypto";
import type { RequestBody } from "./exchange.ts";

interface Part {
  head: string;
  content: Uint8Array | AsyncIterable<Uint8Array>;
  byteLength: number | undefined;
}

interface PartOptions {
  filename?: string;
  contentType?: string;
  /** The length of streamed content, if known. */
  byteLength?: number;
}

const LINE_END = "\r\n";

/** A form with texts and files, whose streams are read only while it is sent. */
export class MultipartForm {
  readonly #boundary = `form-${randomUUID()}`;
  readonly #parts: Part[] = [];

  append(name: string, content: string | Part["content"], options: PartOptions = {}): void {
    const { filename, contentType, byteLength } = options;
    const bytes = typeof content === "string" ? Buffer.from(content) : content;
    const file = filename === undefined ? "" : `; filename="${quoted(filename)}"`;
    const head = [
      `--${this.#boundary}`,
      `Content-Disposition: form-data; name="${quoted(name)}"${file}`,
      ...(contentType === undefined ? [] : [`Content-Type: ${contentType}`]),
      LINE_END,
    ].join(LINE_END);
    this.#parts.push({
      head,
      content: bytes,
      byteLength: bytes instanceof Uint8Array ? bytes.length : byteLength,
    });
  }

  toBody(): RequestBody {
    return {
      contentType: `multipart/form-data; boundary=${this.#boundary}`,
      content: this.#pieces(),
      byteLength: this.#byteLength(),
    };
  }

  get #end(): string {
    return `--${this.#boundary}--${LINE_END}`;
  }

  #byteLength(): number | undefined {
    let total = this.#end.length;
    for (const { head, byteLength } of this.#parts) {
      if (byteLength === undefined) return undefined;
      total += Buffer.byteLength(head) + byteLength + LINE_END.length;
    }
    return total;
  }

  async *#pieces(): AsyncGenerator<Uint8Array> {
    for (const { head, content } of this.#parts) {
      yield Buffer.from(head);
      if (content instanceof Uint8Array) yield content;
      else yield* content;
      yield Buffer.from(LINE_END);
    }
    yield Buffer.from(this.#end);
  }
}

/** A name as it may stand between quotes in a part's head. */
function quoted(name: string): string {
  return name.replaceAll('"', "%22").replaceAll("\r", "%0D").replaceAll("\n", "%0A");
}
