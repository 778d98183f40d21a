import type { ModelCost, ModelOption } from "@kyr/desktop-protocol/results.ts";

/** The provider whose models are priced relative to each other. */
export const GATEWAY_PROVIDER = "veltrane-gateway";

const PRICE_UNAVAILABLE = "price unavailable";

/** The lowest output rate above 0 among the gateway's models, if any has one. */
export function cheapestGatewayRate(options: readonly ModelOption[]): number | undefined {
  const rates = options
    .filter(({ provider }) => provider === GATEWAY_PROVIDER)
    .map((option) => gatewayRate(option)?.output ?? 0)
    .filter((rate) => rate > 0);
  return rates.length > 0 ? Math.min(...rates) : undefined;
}

/** What a model costs: dollars per million tokens, or a multiple of the cheapest gateway rate. */
export function priceOf(option: ModelOption, cheapestGateway: number | undefined): string {
  if (option.provider === "ollama") return "Local · unmetered";
  if (option.provider === GATEWAY_PROVIDER) return gatewayPrice(option, cheapestGateway);
  return dollars(option.cost);
}

function gatewayPrice(option: ModelOption, cheapest: number | undefined): string {
  const rate = gatewayRate(option);
  if (!rate) return PRICE_UNAVAILABLE;
  if (rate.output === 0 || cheapest === undefined) return dollars(rate);
  const ratio = Number((rate.output / cheapest).toPrecision(2));
  return `${ratio.toLocaleString("en-US", { maximumFractionDigits: 2 })}×`;
}

const reportedBadRates = new Set<string>();

function gatewayRate({ id, cost }: ModelOption): ModelCost | undefined {
  if (isRate(cost.input) && isRate(cost.output)) return cost;
  if (!reportedBadRates.has(id)) {
    reportedBadRates.add(id);
    console.error(
      `ModelPicker: AI Gateway model "${id}" carries no valid rate; its price is shown as unavailable`,
    );
  }
  return undefined;
}

function isRate(value: number): boolean {
  return Number.isFinite(value) && value >= 0;
}

function dollars({ input, output }: ModelCost): string {
  return `$${input} / $${output}`;
}
