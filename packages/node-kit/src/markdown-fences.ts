/** As many spaces as the text has code units. */
export function blank(text: string): string {
  return " ".repeat(text.length);
}

/** Masks the blocks fenced by backticks or tildes, and keeps their line feeds. */
export function maskFences(text: string): string {
  return readFences(text).masked;
}

/**
 * A fence in a list may end with the list, and one in HTML is none. Whether it is so takes a parser.
 */
const UNCERTAIN = /^(?:[ \t]|[-+*][ \t]|\d{1,9}[.)][ \t])+(?:`{3}|~{3})|^ {0,3}<[a-z!?/]/i;

/** Masks only what is fenced for certain, and nothing after the first line that leaves it open. */
export function maskCertainFences(text: string): string {
  return readFences(text, UNCERTAIN).masked;
}

/** The marker that opened the fenced block in which a text ends. */
export function openFence(text: string): string | undefined {
  return readFences(text).fence;
}

/** The words after opening backticks hold no backtick. */
const FENCE = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})/;

function readFences(text: string, end?: RegExp): { masked: string; fence: string | undefined } {
  if (!/`{3}|~{3}/.test(text)) return { masked: text, fence: undefined };
  let fence: string | undefined;
  let hasEnded = false;
  const lines = text.split("\n").map((line) => {
    if (fence === undefined && end?.test(line)) hasEnded = true;
    if (hasEnded) return line;
    const [marker = "", run] = FENCE.exec(line) ?? [];
    if (fence === undefined) {
      fence = run;
      return run ? blank(line) : line;
    }
    if (run?.startsWith(fence) && /^[ \t\r]*$/.test(line.slice(marker.length))) fence = undefined;
    return blank(line);
  });
  return { masked: lines.join("\n"), fence };
}
