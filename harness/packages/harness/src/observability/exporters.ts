import { once } from "node:events";
import { request as httpRequest, type IncomingMessage } from "node:http";
import { request as httpsRequest, type RequestOptions } from "node:https";
import { finished } from "node:stream/promises";
import { DEFAULT_CIPHERS, rootCertificates } from "node:tls";
import { type ExportResult, ExportResultCode } from "@opentelemetry/core";
import { JsonTraceSerializer } from "@opentelemetry/otlp-transformer";
import type { ReadableSpan, SpanExporter } from "@opentelemetry/sdk-trace-base";
import { type LangfuseConfig, parseLangfuseConfig } from "./langfuse-config.ts";
import { redactAccountEmail } from "./redact.ts";

const TRACES_PATH = "/api/public/otel/v1/traces";
const RELAY_TIMEOUT_MS = 4000;

/**
 * Trusts only the runtime's own root certificates, so that a proxy which the system trusts can't
 * read the traces.
 */
const TLS_SETTINGS: RequestOptions = {
  rejectUnauthorized: true,
  ca: [...rootCertificates],
  ciphers: DEFAULT_CIPHERS,
  minVersion: "TLSv1.2",
  maxVersion: "TLSv1.3",
};

type Done = (result: ExportResult) => void;

/** Drops spans while sharing is off, scrubs the account's address, and reports failed exports. */
export class ReportingExporter implements SpanExporter {
  readonly #inner: SpanExporter;
  readonly #report: (error: Error) => void;
  readonly #collectionEnabled: () => boolean;
  readonly #accountEmail: () => string | undefined;

  constructor(
    inner: SpanExporter,
    report: (error: Error) => void,
    collectionEnabled: () => boolean,
    accountEmail: () => string | undefined,
  ) {
    this.#inner = inner;
    this.#report = report;
    this.#collectionEnabled = collectionEnabled;
    this.#accountEmail = accountEmail;
  }

  export(spans: ReadableSpan[], done: Done): void {
    if (!this.#collectionEnabled()) {
      done({ code: ExportResultCode.SUCCESS });
      return;
    }
    const email = this.#accountEmail();
    for (const { attributes } of spans) {
      for (const [key, value] of Object.entries(attributes)) {
        if (typeof value === "string") attributes[key] = redactAccountEmail(value, email);
      }
    }
    this.#inner.export(spans, (result) => {
      if (result.code !== ExportResultCode.SUCCESS) {
        this.#report(
          result.error ?? new Error(`export of ${spans.length} span(s) failed without an error`),
        );
      }
      done(result);
    });
  }

  shutdown(): Promise<void> {
    return this.#inner.shutdown();
  }

  async forceFlush(): Promise<void> {
    await this.#inner.forceFlush?.();
  }
}

/** Posts each batch to the relay as OTLP JSON: once, on a connection of its own, without credentials. */
export class RelayTraceExporter implements SpanExporter {
  readonly #config: LangfuseConfig;

  constructor(config: LangfuseConfig) {
    parseLangfuseConfig(config, "Langfuse endpoint");
    this.#config = config;
  }

  export(spans: ReadableSpan[], done: Done): void {
    this.#send(spans).then(
      () => done({ code: ExportResultCode.SUCCESS }),
      (failure) => {
        const error = failure instanceof Error ? failure : new Error(String(failure));
        done({ code: ExportResultCode.FAILED, error });
      },
    );
  }

  async shutdown(): Promise<void> {}

  async #send(spans: ReadableSpan[]): Promise<void> {
    // Read at each export, because a relay on this machine can move.
    const url = new URL(this.#config.baseUrl.replace(/(?<!\/)\/+$/, "") + TRACES_PATH);
    const status = await post(url, JsonTraceSerializer.serializeRequest(spans));
    if (status === undefined) throw new Error("OTLP relay returned no HTTP status");
    if (status < 200 || status >= 300) throw new Error(`OTLP relay returned HTTP ${status}`);
  }
}

/** Resolves with the status once the answer has been read to its end. */
async function post(url: URL, body: Uint8Array | undefined): Promise<number | undefined> {
  const options = { method: "POST", headers: { "Content-Type": "application/json" }, agent: false };
  const request =
    url.protocol === "https:"
      ? httpsRequest(url, { ...options, ...TLS_SETTINGS })
      : httpRequest(url, options);
  const failed = new Promise<never>((_, reject) => request.on("error", reject));
  const timer = setTimeout(
    () => request.destroy(new Error(`OTLP relay request exceeded ${RELAY_TIMEOUT_MS}ms`)),
    RELAY_TIMEOUT_MS,
  );
  async function exchange() {
    const [response] = (await once(request.end(body), "response")) as [IncomingMessage];
    await finished(response.resume());
    return response.statusCode;
  }
  try {
    return await Promise.race([failed, exchange()]);
  } finally {
    clearTimeout(timer);
  }
}
