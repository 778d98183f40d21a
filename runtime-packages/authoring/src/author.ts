import type { Environment } from "@kyr/node-kit/environment.ts";

/** The prefix of the author name on everything that an agent proposes. */
const AI_PREFIX = "AI - ";

/** Holds the whole label that the app wants on this process's changes. */
const DOC_AUTHOR_ENV = "VELTRANE_DOC_AUTHOR";

/** The label that the app gave to this process, if any. */
export function hostAuthor(env: Environment = process.env): string | undefined {
  const label = env[DOC_AUTHOR_ENV];
  return label?.trim() ? label : undefined;
}

/**
 * The label to record for a caller that works under this name. The host's label overrides any name.
 */
export function agentAuthor(
  requested?: string,
  env: Environment = process.env,
): string | undefined {
  const host = hostAuthor(env);
  if (host) return host;
  if (!requested?.trim()) return undefined;
  if (requested.startsWith(AI_PREFIX)) {
    throw new Error(
      `authoring: "${requested}" is a recorded label, not a name — pass your own name without "${AI_PREFIX}"; it is added for you.`,
    );
  }
  return AI_PREFIX + requested;
}
