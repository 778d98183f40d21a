// The format marks times as universal ("Z"), but word processors write the author's local time there.
// Some add the universal time in an attribute of its own.
import type { XmlElement } from "../xml/tree.ts";

/**
 * When a comment or a tracked change was made, as an ISO date and time: universal if it ends in "Z", else
 * the author's local time.
 */
export function timeOf({ attributes }: XmlElement): string | null {
  return attributes["w16du:dateUtc"] ?? attributes["w:date"]?.replace(/Z$/i, "") ?? null;
}

/** This moment as a comment or a tracked change states it, to the second. */
export function timeToState(): string {
  const now = new Date();
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000);
  return local.toISOString().replace(/\.\d+/, "");
}
