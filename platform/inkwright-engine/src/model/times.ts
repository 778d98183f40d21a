// The format marks times as universal ("Z"), but word processors write the author's local time there.
import type { XmlElement } from "../xml/tree.ts";

/** The time of a comment or a tracked change, without the mark that would make it universal time. */
export function statedTime({ attributes }: XmlElement): string | null {
  return attributes["w:date"]?.replace(/Z$/i, "") ?? null;
}

/** This moment as a comment or a tracked change states it, to the second. */
export function timeToState(): string {
  const now = new Date();
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000);
  return local.toISOString().replace(/\.\d+/, "");
}
