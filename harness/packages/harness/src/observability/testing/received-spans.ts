import { text } from "node:stream/consumers";
import { startTestServer } from "@kyr/test-kit/local-server.ts";

/** A span as the relay got it, with its attributes as plain values. */
export interface ReceivedSpan {
  name: string;
  traceId: string;
  attributes: Record<string, unknown>;
}

interface OtlpValue {
  arrayValue?: { values: OtlpValue[] };
}

interface OtlpRequest {
  resourceSpans: {
    scopeSpans: {
      spans: { name: string; traceId: string; attributes: { key: string; value: OtlpValue }[] }[];
    }[];
  }[];
}

const plain = (value: OtlpValue): unknown =>
  value.arrayValue ? value.arrayValue.values.map(plain) : Object.values(value)[0];

/** The spans in the body of one export request. */
export function spansIn(body: string): ReceivedSpan[] {
  return (JSON.parse(body) as OtlpRequest).resourceSpans
    .flatMap(({ scopeSpans }) => scopeSpans.flatMap(({ spans }) => spans))
    .map(({ name, traceId, attributes }) => ({
      name,
      traceId,
      attributes: Object.fromEntries(attributes.map(({ key, value }) => [key, plain(value)])),
    }));
}

/** A relay that ends with the running test. `spans` grows as they arrive. */
export async function startTestRelay(): Promise<{ baseUrl: string; spans: ReceivedSpan[] }> {
  const spans: ReceivedSpan[] = [];
  const { origin } = await startTestServer(async (request, response) => {
    spans.push(...spansIn(await text(request)));
    response.end();
  });
  return { baseUrl: origin, spans };
}
