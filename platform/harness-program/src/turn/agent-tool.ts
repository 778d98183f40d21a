import type { AgentTool } from "@earendil-works/pi-agent-core";
import type { Tool } from "../tools/tool.ts";

/**
 * A tool in the form in which the library that runs the agent takes it. `onChange` gets the id of each
 * call that is about to change something.
 */
export function agentTool(
  { changes, execute, ...definition }: Tool,
  onChange?: (callId: string) => void,
): AgentTool {
  return {
    ...definition,
    label: definition.name,
    ...(changes && { executionMode: "sequential" }),
    async execute(id, args, signal, onUpdate) {
      const content = await execute(id, args as object, signal, {
        show: (text) => onUpdate?.({ content: [{ type: "text", text }], details: {} }),
        onChange: () => onChange?.(id),
      });
      return { content, details: {} };
    },
  };
}
