import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { z } from "zod";

/** Where traces go: a relay that speaks the Langfuse protocol. */

/** Passes the relay's address, or `LANGFUSE_OFF`, to a harness process. */
export const TRACE_RELAY_ENV = "TESSARY_LANGFUSE_BASE_URL";
/** The value that replaces the address when the agent must not trace. */
export const LANGFUSE_OFF = "off";

/** The person's own relay. */
const OVERRIDE_ENV = "LANGFUSE_BASE_URL";
/** What the build's own relay is called in an error. */
const BUILT_IN_SOURCE = "__TESSARY_LANGFUSE_BASE_URL__";

const configSchema = z.strictObject({
  baseUrl: z
    .url()
    .refine(
      isUrlWhere((url) => !url.username && !url.password),
      {
        error: "URL must not contain a username or password",
      },
    )
    .refine(
      isUrlWhere((url) => /^https?:$/.test(url.protocol)),
      {
        error: "URL must use HTTP or HTTPS",
      },
    ),
});
export type LangfuseConfig = z.infer<typeof configSchema>;

/** Applies a rule to URLs only; other texts pass, since another check refuses them. */
function isUrlWhere(rule: (url: URL) => boolean) {
  return (text: string) => {
    const url = URL.parse(text);
    return url === null || rule(url);
  };
}

/** `source` says in the error where the value is from. */
export function parseLangfuseConfig(value: unknown, source: string): LangfuseConfig {
  const config = configSchema.safeParse(value);
  if (config.success) return config.data;
  const issues = config.error.issues.map(
    ({ path, message }) => `${path.join(".") || "<root>"}: ${message}`,
  );
  throw new Error(`${source} is not a Langfuse configuration: ${issues.join("; ")}`);
}

/** The relay in use; undefined in a build without one. The environment can replace it, not remove it. */
export function resolveLangfuseEndpoint(
  env: Environment,
  builtIn: string = SERVICE_ADDRESSES.traceRelay,
): LangfuseConfig | undefined {
  const override = env[OVERRIDE_ENV];
  if (override !== undefined) return parseLangfuseConfig({ baseUrl: override }, OVERRIDE_ENV);
  if (builtIn === "") return undefined;
  return parseLangfuseConfig({ baseUrl: builtIn }, BUILT_IN_SOURCE);
}

/**
 * What a harness process gets: the relay, or "off" without a config. An undefined value removes the
 * variable, so that the agent never sees the person's own keys and relay.
 */
export function langfuseWorkerEnv(config?: LangfuseConfig) {
  return {
    [TRACE_RELAY_ENV]: config?.baseUrl ?? LANGFUSE_OFF,
    [OVERRIDE_ENV]: undefined,
    LANGFUSE_PUBLIC_KEY: undefined,
    LANGFUSE_SECRET_KEY: undefined,
  } satisfies Environment;
}
