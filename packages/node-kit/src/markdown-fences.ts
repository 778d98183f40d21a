/** As many spaces as the text has code units. */
export function blank(text: string): string {
  return " ".repeat(text.length);
}

/** Masks the blocks fenced by backticks or tildes, and keeps their line feeds. */
export function maskFences(text: string): string {
  return readFences(text).masked;
}

/** The marker that opened the fenced block in which a text ends. */
export function openFence(text: string): string | undefined {
  return readFences(text).fence;
}

function readFences(text: string): { masked: string; fence: string | undefined } {
  let fence: string | undefined;
  const lines = text.split("\n").map((line) => {
    const [marker = "", run] = /^ {0,3}(`{3,}|~{3,})/.exec(line) ?? [];
    if (fence === undefined) {
      fence = run;
      return run ? blank(line) : line;
    }
    if (run?.startsWith(fence) && line.slice(marker.length).trim() === "") fence = undefined;
    return blank(line);
  });
  return { masked: lines.join("\n"), fence };
}
