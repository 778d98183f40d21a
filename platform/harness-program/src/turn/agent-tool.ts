import type { AgentTool } from "@earendil-works/pi-agent-core";
import type { Tool } from "../tools/tool.ts";

/** A tool in the form in which the library that runs the agent takes it. */
export function agentTool({ changes, execute, ...definition }: Tool): AgentTool {
  return {
    ...definition,
    label: definition.name,
    ...(changes && { executionMode: "sequential" }),
    async execute(id, args, signal, onUpdate) {
      const show = (text: string) => onUpdate?.({ content: [{ type: "text", text }], details: {} });
      return { content: await execute(id, args as object, signal, show), details: {} };
    },
  };
}
