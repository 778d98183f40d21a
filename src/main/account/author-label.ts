import type { TavriAuthStatus } from "@kyr/desktop-protocol/records.ts";

/** The label under which the agent's changes in documents are recorded; none while signed out. */
export function aiAuthorLabel({ identity }: TavriAuthStatus): string | undefined {
  return identity?.email ? `AI - ${identity.email}` : undefined;
}
