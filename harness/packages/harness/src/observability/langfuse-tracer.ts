import { setTimeout as sleep } from "node:timers/promises";
import { withinTime } from "@kyr/node-kit/within-time.ts";
import { LangfuseSpanProcessor } from "@langfuse/otel";
import {
  type LangfuseSpan,
  type LangfuseSpanAttributes,
  setLangfuseTracerProvider,
  startObservation,
} from "@langfuse/tracing";
import type { Attributes } from "@opentelemetry/api";
import { defaultResource, resourceFromAttributes } from "@opentelemetry/resources";
import { BasicTracerProvider, type SpanExporter } from "@opentelemetry/sdk-trace-base";
import { RelayTraceExporter, ReportingExporter } from "./exporters.ts";
import type { LangfuseConfig } from "./langfuse-config.ts";
import { redactForTrace } from "./redact.ts";

const DEFAULT_FLUSH_TIMEOUT_MS = 5000;
const EXPORT_GAP_MS = 50;
/** By default the service is named by the path of this process's program. */
const SERVICE_NAME = { "service.name": "tessary" };

export interface LangfuseTracerOptions {
  config: LangfuseConfig;
  /** The environment name of every span. */
  environment?: string;
  /** Takes the place of the relay. */
  exporter?: SpanExporter;
  /** Default: a line on standard error. */
  onExportError?: (error: Error) => void;
  /** Whether spans may leave the machine; asked at each export. Default: always. */
  collectionEnabled?: () => boolean;
  /** The address to scrub; asked at each export. */
  accountEmail?: () => string | undefined;
}

/** Records spans and sends them to the trace relay. */
export interface LangfuseTracer {
  startTrace(name: string, attributes: LangfuseSpanAttributes): LangfuseSpan;
  /** Exports what has ended. Once a shutdown has begun it waits for that, and never rejects. */
  flush(timeoutMs?: number): Promise<void>;
  /** Exports the rest and stops. Later calls return the same promise. */
  shutdown(timeoutMs?: number): Promise<void>;
}

/** Creates the tracer of this process. The libraries are large: import this module on demand. */
export function createLangfuseTracer(options: LangfuseTracerOptions): LangfuseTracer {
  const {
    config,
    environment,
    onExportError = ({ message }) => console.error(`langfuse: export failed: ${message}`),
    collectionEnabled = () => true,
    accountEmail = () => undefined,
  } = options;
  const relay = options.exporter ?? new RelayTraceExporter(config);
  const processor = new LangfuseSpanProcessor({
    exporter: new ReportingExporter(relay, onExportError, collectionEnabled, accountEmail),
    mediaUploadEnabled: false,
    baseUrl: config.baseUrl,
    environment,
  });
  const { attributes } = defaultResource().merge(resourceFromAttributes(SERVICE_NAME));
  const provider = new BasicTracerProvider({
    spanProcessors: [processor],
    resource: resourceFromAttributes(redactForTrace(attributes) as Attributes),
  });
  setLangfuseTracerProvider(provider);

  const flushSpans = coalesceFlushes(() => processor.forceFlush());
  let shuttingDown: Promise<void> | undefined;
  return {
    startTrace: (name, attributes) => startObservation(name, attributes),
    flush: (timeoutMs = DEFAULT_FLUSH_TIMEOUT_MS) =>
      shuttingDown?.catch(() => {}) ?? bounded(flushSpans(), timeoutMs, "flush"),
    shutdown(timeoutMs = DEFAULT_FLUSH_TIMEOUT_MS) {
      shuttingDown ??= bounded(provider.shutdown(), timeoutMs, "shutdown");
      return shuttingDown;
    },
  };
}

/** Runs one flush at a time, with a pause after each. Calls made meanwhile share the next flush. */
function coalesceFlushes(run: () => Promise<void>): () => Promise<void> {
  let last: Promise<unknown> = Promise.resolve();
  let next: Promise<void> | undefined;
  return () => {
    if (next) return next;
    next = last.then(() => {
      next = undefined;
      return run();
    });
    last = next.catch(() => {}).then(() => sleep(EXPORT_GAP_MS));
    return next;
  };
}

function bounded(work: Promise<void>, timeoutMs: number, what: string): Promise<void> {
  return withinTime(work, timeoutMs, `langfuse: ${what} did not finish within ${timeoutMs}ms`);
}
