import { gunzipSync } from "node:zlib";
import { z } from "zod";
import { type Call, json, Refusal, type Route, readBytes } from "../server/route.ts";
import { appendBounded, type ReceivedKind, receivedFile } from "./received-log.ts";

/** The most that one request, and one file, may hold. Two files are kept of each kind. */
const MAX_BYTES = 8 * 1024 * 1024;

const tracesSchema = z.looseObject({ resourceSpans: z.array(z.unknown()) });

/** The trace relay and the crash ingest. What they receive stays in the data folder. */
export function reportRoutes(dataFolder: string): Route[] {
  const receiving =
    (kind: ReceivedKind, parse: (text: string) => unknown) => async (call: Call) => {
      appendBounded(receivedFile(dataFolder, kind), await readReport(call, parse), MAX_BYTES);
      return json({});
    };
  return [
    {
      method: "POST",
      path: "/api/public/otel/v1/traces",
      handle: receiving("traces", (text) => tracesSchema.parse(JSON.parse(text))),
    },
    {
      method: "POST",
      path: "/api/:project/envelope/",
      // An envelope is a header and its items, one JSON value a line.
      handle: receiving("crashes", (text) =>
        text
          .trim()
          .split("\n")
          .map((line) => JSON.parse(line)),
      ),
    },
  ];
}

async function readReport(call: Call, parse: (text: string) => unknown): Promise<unknown> {
  const { headers } = call.request;
  // These routes take no credentials, so web pages must be kept out.
  if (headers.origin !== undefined) throw new Refusal(403, "forbidden", "Pages can't report here.");
  const body = await readBytes(call, MAX_BYTES);
  try {
    const isZipped = headers["content-encoding"] === "gzip";
    return parse(String(isZipped ? gunzipSync(body, { maxOutputLength: MAX_BYTES }) : body));
  } catch {
    throw new Refusal(400, "invalid_request", "The report is malformed.");
  }
}
