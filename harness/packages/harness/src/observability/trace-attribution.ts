import type { TavriAuthStatus } from "@kyr/desktop-protocol/records.ts";
import type { AppInfo } from "@kyr/desktop-protocol/results.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { parseJson } from "@kyr/runtime-contract/parse-json.ts";
import { z } from "zod";

/**
 * How traces are labelled. The app derives the labels from the sign-in and writes them as
 * environment variables; its own tracer and every harness process read them back by the same rules.
 */

/** What the labels are derived from. */
export interface AttributionSource {
  status: Pick<TavriAuthStatus, "identity">;
  appInfo: Pick<AppInfo, "version" | "packaged" | "platform">;
}

export interface TraceAttribution {
  environment: string;
  userId?: string;
  metadata: TraceMetadata;
  release?: string;
  /** Never empty. */
  tags?: string[];
}

export type TraceMetadata = z.infer<typeof metadataSchema>;

/** The environment of traces that name none. */
const DEFAULT_TRACE_ENVIRONMENT = "development";

/** The email domains of the maker's staff, whose traces are kept separate. */
const INTERNAL_EMAIL_DOMAINS = ["@tessary.example", "@tavri.example"];

const metadataSchema = z.record(z.string(), z.union([z.string(), z.number(), z.boolean()]));
const environmentSchema = z
  .string()
  .regex(
    /^(?!langfuse)[a-z0-9_-]+$/,
    "lowercase letters, digits, - and _ only, not starting with langfuse",
  );

/** The labels as environment variables. An undefined value removes the variable. */
export function traceAttributionEnv(source: AttributionSource) {
  const { identity } = source.status;
  return {
    TESSARY_TRACE_ACCOUNT_EMAIL: identity?.email || undefined,
    LANGFUSE_TRACING_ENVIRONMENT: traceEnvironmentFor(source),
    LANGFUSE_TRACE_METADATA: JSON.stringify(traceMetadataFor(source)),
    LANGFUSE_USER_ID: identity?.subject || undefined,
  } satisfies Environment;
}

function traceEnvironmentFor({
  status,
  appInfo,
}: AttributionSource): "internal" | "production" | "development" {
  const email = status.identity?.email?.toLowerCase() ?? "";
  const isInternal = INTERNAL_EMAIL_DOMAINS.some((domain) => email.endsWith(domain));
  return isInternal ? "internal" : buildEnvFor(appInfo);
}

function buildEnvFor({ packaged }: Pick<AppInfo, "packaged">): "production" | "development" {
  return packaged ? "production" : "development";
}

function traceMetadataFor({ status, appInfo }: AttributionSource) {
  const organizationId = status.identity?.organizationId;
  return {
    appVersion: appInfo.version,
    buildEnv: buildEnvFor(appInfo),
    platform: appInfo.platform,
    ...(organizationId && { tavriOrganizationId: organizationId }),
  };
}

/** Reads the labels back. Throws when a variable holds a value that is invalid in a trace. */
export function resolveTraceAttribution(env: Environment): TraceAttribution {
  const metadata = readMetadata(env.LANGFUSE_TRACE_METADATA);
  const environment = readEnvironment(env.LANGFUSE_TRACING_ENVIRONMENT);
  const { release, tags } = traceLabels(metadata);
  return {
    environment,
    ...(env.LANGFUSE_USER_ID && { userId: env.LANGFUSE_USER_ID }),
    metadata,
    ...(release !== undefined && { release }),
    ...(tags.length > 0 && { tags }),
  };
}

function readMetadata(text: string | undefined): TraceMetadata {
  if (!text) return {};
  const metadata = metadataSchema.safeParse(parseJson(text, "LANGFUSE_TRACE_METADATA"));
  if (metadata.success) return metadata.data;
  throw new Error("LANGFUSE_TRACE_METADATA must be a JSON object of strings, numbers and booleans");
}

function readEnvironment(name = DEFAULT_TRACE_ENVIRONMENT): string {
  const environment = environmentSchema.safeParse(name);
  if (environment.success) return environment.data;
  const reason = environment.error.issues.map(({ message }) => message).join("; ");
  throw new Error(
    `LANGFUSE_TRACING_ENVIRONMENT "${name}" is not a Langfuse environment name: ${reason}`,
  );
}

/** The labels that traces can be filtered by. */
function traceLabels(metadata: TraceMetadata): { release?: string; tags: string[] } {
  const { appVersion, platform, tavriOrganizationId } = metadata;
  return {
    ...(isText(appVersion) && { release: appVersion }),
    tags: [
      ...(isText(platform) ? [`platform:${platform}`] : []),
      ...(isText(tavriOrganizationId) ? [`org:${tavriOrganizationId}`] : []),
    ],
  };
}

function isText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}
