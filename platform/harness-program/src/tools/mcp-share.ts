import type { Api, Model } from "@earendil-works/pi-ai";
import { SHARES, textRoom } from "../model/context-shares.ts";
import type { Tool } from "./tool.ts";

/** Providers refuse more than 128 tools; the app has some of its own. */
const MAX_TOOLS = 90;
const MAX_NAMED = 30;

/**
 * The tools of MCP servers that a model can take beside the app's own, whose tokens are the overhead: as
 * many as fit, so the largest are left out. The note tells the model of those.
 */
export function fittingServerTools(
  tools: readonly Tool[],
  model: Model<Api>,
  overhead = 0,
): { tools: readonly Tool[]; note: string } {
  const room = textRoom(model, SHARES.serverTools, overhead);
  let left = room;
  const bySize = tools
    .map((tool) => ({ tool, size: sizeOf(tool) }))
    .sort((a, b) => a.size - b.size)
    .filter(({ size }, index) => {
      left -= size;
      return left >= 0 && index < MAX_TOOLS;
    });
  const taken = new Set(bySize.map(({ tool }) => tool));
  if (taken.size === tools.length) return { tools, note: "" };
  const leftOut = tools.filter((tool) => !taken.has(tool)).map(({ name }) => name);
  const more = leftOut.length - MAX_NAMED;
  const names = `${leftOut.slice(0, MAX_NAMED).join(", ")}${more > 0 ? `, and ${more} more` : ""}`;
  return {
    tools: tools.filter((tool) => taken.has(tool)),
    note: `# Tools left out\n\nThe person's MCP servers have more tools than you can take, so these are missing: ${names}. If one is needed, say so: the person can remove servers that they don't use in the settings, or choose a model with a larger context.`,
  };
}

function sizeOf({ name, description, parameters }: Tool): number {
  return JSON.stringify([name, description, parameters]).length;
}
