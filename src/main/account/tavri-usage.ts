import type { TavriProductName } from "@kyr/desktop-protocol/products.ts";
import type {
  TavriAccountSummary,
  TavriProductUsage,
  TavriUsdUsage,
} from "@kyr/desktop-protocol/records.ts";
import { OAuthCredentialProvider } from "@kyr/tavri-auth/credential-provider.ts";
import type { OAuthFlowConfig } from "@kyr/tavri-auth/oauth-config.ts";
import { VeltraneClient } from "@kyr/tavri-client/client.ts";
import { createTavriRequestLog } from "@kyr/tavri-ops/request-log.ts";
import { z } from "zod";

/** What the account has used and may use, read from the usage counters of the cloud's products. */

/** The products whose usage is read. */
const HEADER_TAVRI_PRODUCTS = [
  "data_extraction",
  "processor",
  "viewer",
  "ai_gateway",
] as const satisfies readonly TavriProductName[];

/** The counter that is used for a product without credits. */
const VIEWER_SESSIONS_COUNTER = "period_sessions";

/** A field of an unexpected type is treated as absent. */
const text = z.string().optional().catch(undefined);
const amount = z.union([z.number(), z.string()]).optional().catch(undefined);
const usageReplySchema = z.object({
  usage: z.object({
    counters: z.array(
      z.object({ code: text, unit: text, used: amount, total: amount, currency: text }),
    ),
  }),
});

export type UsageReply = z.infer<typeof usageReplySchema>;
type Counter = UsageReply["usage"]["counters"][number];

/** Reads all products at once. One that can't be read is left out. */
export async function fetchAccountFromTavri(
  config: OAuthFlowConfig,
  apiBaseUrl: string,
): Promise<TavriAccountSummary> {
  const tokens = new OAuthCredentialProvider(config);
  const client = new VeltraneClient({
    // This call is read-only, so a refused token must not be refreshed.
    credentialProvider: {
      token: () => tokens.token(),
      invalidate: async () => {},
      canRefresh: () => false,
    },
    baseUrl: apiBaseUrl,
    requestLog: createTavriRequestLog(),
  });
  const reads = await Promise.allSettled(
    HEADER_TAVRI_PRODUCTS.map(async (product) => ({
      product,
      reply: usageReplySchema.parse(await client.getUsage(product)),
    })),
  );
  return summaryOf(reads.flatMap((read) => (read.status === "fulfilled" ? [read.value] : [])));
}

function summaryOf(reads: { product: TavriProductName; reply: UsageReply }[]): TavriAccountSummary {
  const products = reads.map(({ product, reply }) => ({ product, ...primaryUsageFrom(reply) }));
  const processor = products.find(({ product }) => product === "processor");
  const shared = reads
    .map(({ reply }) => sharedUsageFrom(reply))
    .filter((one) => one !== undefined);
  return {
    ...(processor?.used !== undefined && { usedCredits: processor.used }),
    ...(processor?.total !== undefined && { totalCredits: processor.total }),
    products,
    // Every product reports the same shared amounts; the first that has them is taken.
    ...(shared.length > 0 && { shared: Object.assign({}, ...shared.toReversed()) }),
  };
}

/** A product's main counter: its credits, else its sessions, else the first. */
export function primaryUsageFrom({ usage }: UsageReply): Omit<TavriProductUsage, "product"> {
  const counters = usage.counters.filter(({ currency }) => currency === undefined);
  const counter =
    counters.find(({ unit }) => unit === "credits") ??
    counters.find(({ code }) => code === VIEWER_SESSIONS_COUNTER) ??
    counters[0];
  const used = numberOf(counter?.used);
  const total = numberOf(counter?.total);
  return {
    ...(counter?.unit !== undefined && { unit: counter.unit }),
    ...(used !== undefined && { used }),
    ...(total !== undefined && { total }),
  };
}

/**
 * The allowance that all products share, in US dollars; undefined when the reply has no counter of
 * money.
 */
export function sharedUsageFrom({ usage }: UsageReply): TavriAccountSummary["shared"] {
  const counters = usage.counters.filter(({ currency }) => currency !== undefined);
  if (counters.length === 0) return undefined;
  const allowance = usdUsageOf(counters, "global");
  const wallet = usdUsageOf(counters, "payg");
  return { ...(allowance && { allowance }), ...(wallet && { wallet }) };
}

function usdUsageOf(counters: Counter[], code: string): TavriUsdUsage | undefined {
  const usages = counters.flatMap((counter) => {
    if (counter.code !== code || counter.currency !== "USD") return [];
    const used = moneyOf(counter.used);
    const total = moneyOf(counter.total);
    return used === undefined || total === undefined ? [] : [{ used, total }];
  });
  return usages.at(-1);
}

/** Parses an amount of money. The service sends these only as strings. */
function moneyOf(value: Counter["used"]): number | undefined {
  return typeof value === "string" ? numberOf(value) : undefined;
}

function numberOf(value: Counter["used"]): number | undefined {
  const number = value === "" || value === undefined ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : undefined;
}
