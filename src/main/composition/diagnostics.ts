import { resolveLangfuseEndpoint } from "@kyr/harness/observability/langfuse-config.ts";
import type { Base } from "./base.ts";

export type Diagnostics = ReturnType<typeof composeDiagnostics>;

/** Where traces go, and whether the person allows them. */
export function composeDiagnostics({ env, privacy }: Base) {
  return {
    traceEndpoint: resolveLangfuseEndpoint(env),
    shareChatsEnabled: () =>
      privacy.current().shareChats && env.TESSARY_DIAGNOSTICS_DISABLED !== "1",
  };
}
