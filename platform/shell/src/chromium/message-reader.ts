/**
 * The longest DevTools message that is read, in bytes. Large values travel as transfers, so only a
 * hostile page makes a longer one, and that could exceed the longest string that Node can hold.
 */
const LONGEST_MESSAGE = 2 ** 26;

interface MessageHandlers {
  onMessage(text: string): void;
  /** Called instead for a message that is too long, with the id of the command that it answers. */
  onDropped(commandId: number | undefined): void;
}

/** Returns a function that takes a pipe's chunks and splits them into zero-terminated messages. */
export function createMessageReader({ onMessage, onDropped }: MessageHandlers) {
  let chunks: Buffer[] = [];
  let length = 0;

  function append(chunk: Buffer): void {
    length += chunk.length;
    if (length <= LONGEST_MESSAGE) chunks.push(chunk);
    // An answer starts with its id.
    else chunks = [Buffer.concat([...chunks, chunk], 32)];
  }

  function finish(): void {
    const text = Buffer.concat(chunks).toString("utf8");
    const isWhole = length <= LONGEST_MESSAGE;
    chunks = [];
    length = 0;
    if (isWhole) onMessage(text);
    else onDropped(Number(/^\{"id":(\d+)/.exec(text)?.[1]) || undefined);
  }

  return (chunk: Buffer): void => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      append(chunk.subarray(start, end));
      start = end + 1;
      finish();
    }
    if (start < chunk.length) append(chunk.subarray(start));
  };
}
