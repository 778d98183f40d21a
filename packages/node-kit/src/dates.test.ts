/*
 * Checks which dates are found in running text, how they may be read, and how they are replaced.
 * Most texts go through `written`, which turns a found date into a list of strings, one for each
 * reading, so that results compare as plain values. The tables then either need all dates of a
 * text to agree or lay their readings out in one row, in the order of the text.
 */
import { expect, test } from "vitest";
import { type DateOrder, dateOrderOf, datesIn, withDates } from "./dates.ts";

/**
 * A missing part is left out, so "17 Mar" gives "3-17" and "March 2026" gives "2026-3".
 */
const written = (text: string, order?: DateOrder) =>
  datesIn(text, order).map(({ readings }) =>
    readings.map(({ day, month, year }) => [year, month, day].filter(Boolean).join("-")),
  );

test.each([
  ["2026-01-04 4 January 2026, January 4, 2026", ["2026-1-4"]],
  ["4. Januar 2026, 4 stycznia 2026 r., 4 de enero de 2026, 04-Jan-26", ["2026-1-4"]],
  ["04.01.26 4. 1. 2026", ["2026-1-4"]],
  ["04.01.2026: 950 €, 04.01.26: 1.200 €", ["2026-1-4"]],
  ["04/01/2026 4-1-26", ["2026-1-4", "2026-4-1"]],
  ["17 Mar; the 17th of March; March 17th", ["3-17"]],
  ["24/12 and 24.12.", ["12-24"]],
  ["March 2026, 03/2026, marzo de 2026", ["2026-3"]],
])("the dates of %s are the same", (text, readings) => {
  const dates = written(text);
  // With a single date found, the sets below could be equal without two spellings having been
  // compared.
  expect(dates.length).toBeGreaterThan(1);
  expect(new Set(dates.map(String))).toEqual(new Set([String(readings)]));
});

test("amounts, clauses, telephones and addresses are no dates", () => {
  // "45/2026" has the form of a month and year, but 45 is out of range. The 20 of "1,663.20 March"
  // is no day, because a figure and a full stop stand before it.
  const text =
    "1,663.40 or 4.10 in clause 4.1.2.3, 030/12 34 56, 192.168.1.1, R-1000-22, 45/2026, 1,663.20 March, 0800-12-34.5.26";
  expect(written(text)).toEqual([]);
});

test.each([
  ["In March 1,250.00 was paid, and in April 12.50.", []],
  ["Damit zahlen Sie 3 Monate lang 950 Euro, wenn Sie 2026 einziehen.", []],
  ["4 sie 2026", ["2026-8-4"]],
  ["March 4,2026", ["3-4"]],
  ["Hall 3 may be booked, and clause 5 may not be changed.", []],
  ["Who came on 3 may or 4 may, and on 5 May?", ["5-3", "5-4", "5-5"]],
])("in %s, a figure beside a month's name is only a day if it can be one", (text, readings) => {
  expect(written(text).flat()).toEqual(readings);
});

test.each([
  ["from 1 to 15 July 2026", ["2026-7-1", "2026-7-15"]],
  ["from July 1 to 15, 2026, July 1–15", ["7-1", "2026-7-15", "7-1", "7-15"]],
  ["vom 3. bis zum 17. August", ["8-3", "8-17"]],
  ["03.–17.08.2026, 14./15. Mai", ["2026-8-3", "2026-8-17", "5-14", "5-15"]],
  ["03.-17.08.2026, 1.4.26-30.6.26", ["2026-8-3", "2026-8-17", "2026-4-1", "2026-6-30"]],
  ["24/12/2026-31/12/2026, 03/2026-05/2026", ["2026-12-24", "2026-12-31", "2026-3", "2026-5"]],
  ["du 24 au 31 décembre; 9–10 May", ["12-24", "12-31", "5-9", "5-10"]],
  ["on the 5th, 12th and 19th of March", ["3-5", "3-12", "3-19"]],
  ["from July 1 to 15 August, session 5 – 3 May", ["7-1", "8-15", "5-3"]],
  ["In March 3 420 kWh, in April 12'500", []],
])("the days in %s have their month", (text, readings) => {
  // In "July 1 to 15, 2026", only the 15 gets the year, as it stands beside it. In "session 5 – 3
  // May", 5 isn't below 3, so it is no earlier day.
  expect(written(text).flat()).toEqual(readings);
});

test("something else stands in place of each date", () => {
  expect(withDates("From 4 May to 5/6/26 only", (date) => `<${date}>`)).toBe(
    "From <4 May> to <5/6/26> only",
  );
});

test.each([
  ["16/04/2026", ["2026-7-3"]],
  ["04/16/2026", ["2026-3-7"]],
  ["40/50", ["2026-7-3", "2026-3-7"]],
  ["16/04/2026 04/16/2026", ["2026-7-3", "2026-3-7"]],
])("beside %s, 03/07/2026 is %s", (others, readings) => {
  // 03/07/2026 can be read both ways, so it has no say in the order. "16/04/2026" has, as there is
  // no month 16. Without a hint, or with two that disagree, both readings stay, day first.
  expect(written("03/07/2026", dateOrderOf(`03/07/2026 ${others}`))).toEqual([readings]);
});
