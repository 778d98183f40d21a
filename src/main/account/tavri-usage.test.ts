/*
 * Checks how the counters of a usage reply are reduced to the one figure shown for a product, and
 * to the dollar allowance and wallet that products share. Each table row gives a title, the
 * counters and the expected result.
 */
import { expect, test } from "vitest";
import { primaryUsageFrom, sharedUsageFrom } from "./tavri-usage.ts";

/**
 * The amount is a text here and a number in the result, so product counters accept both forms.
 */
const credits = { code: "a", unit: "credits", used: "3", total: 10 };
const sessions = { code: "period_sessions", unit: "sessions", used: 4 };
const other = { code: "b", unit: "pages", used: 5, total: 6 };
const money = (code: string, used: string | number, total: string | number, currency = "USD") => ({
  ...{ code, used, total, currency },
});
const reply = (...counters: object[]) => ({ usage: { counters } });

test.each([
  ["credits before all", [other, sessions, credits], { unit: "credits", used: 3, total: 10 }],
  ["sessions before others", [other, sessions], { unit: "sessions", used: 4 }],
  ["else the first", [other, { ...other, used: 1 }], { unit: "pages", used: 5, total: 6 }],
  ["never money", [money("a", "1", "2")], {}],
  ["no text as a number", [{ used: "many", total: "" }], {}],
])("a product shows %s", (_, counters, expected) => {
  expect(primaryUsageFrom(reply(...counters))).toEqual(expected);
});

// Without money counters the result is undefined; with money counters of which none is usable, it
// is an empty object.
test.each([
  ["no money", [credits], undefined],
  ["an allowance", [money("global", "12.5", "20")], { allowance: { used: 12.5, total: 20 } }],
  [
    "the later of two wallets",
    [money("payg", "1", "2"), money("payg", "3", "4")],
    { wallet: { used: 3, total: 4 } },
  ],
  ["only amounts that are texts", [money("global", 12.5, "20"), money("payg", "1", "")], {}],
  ["only dollars", [money("global", "1", "2", "EUR")], {}],
])("shares %s", (_, counters, expected) => {
  expect(sharedUsageFrom(reply(...counters))).toEqual(expected);
});
