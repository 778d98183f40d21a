/** Names the field in which sent messages of a job are edited, among the composers whose drafts are kept. */
export function messageEditorOf(agentId: string): string {
  return `edit:${agentId}`;
}
