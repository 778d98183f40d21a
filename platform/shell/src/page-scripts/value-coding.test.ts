/*
 * Sends values through encoder and decoder directly, as DevTools text and as a request body, and
 * compares the results. One `coding` can serve all these calls, since both functions keep their
 * state per call. Further tests cover refused values and the limit on text.
 */
import { expect, test } from "vitest";
import { createDecoder, createEncoder } from "./value-coding.ts";
import { createValuePacking } from "./value-packing.ts";

const coding = { encode: createEncoder(), decode: createDecoder(), ...createValuePacking() };
const roundTrip = (value: unknown) => coding.decode(coding.encode(value));
/**
 * The `!` holds up to 65,536 characters and bytes in total. The long texts stay below that: 40,003
 * bytes in a binary part and about 20,000 characters inline, because a lone surrogate has no UTF-8
 * form.
 */
const throughText = (value: unknown) =>
  coding.decode(coding.fromText(coding.toText(coding.encode(value))!));
const throughBody = (value: unknown) =>
  coding.decode(coding.fromBody(Buffer.concat(coding.toBody(coding.encode(value)))));

test.each([
  ["absent", undefined],
  ["null in place of absent", [undefined, null, { a: undefined, b: null }]],
  ["numbers that JSON loses", [Number.NaN, Infinity, -Infinity, 1.5]],
  ["texts", ["", "a\u2028\u0000b", "\ud83d\ude00"]],
  ["byte arrays and buffers", { a: Uint8Array.of(1, 2, 255), b: [Uint8Array.of(3).buffer] }],
  ["a time", new Date(5)],
  ["a record that looks like a mark", { $kyr: "absent", more: [undefined] }],
  ["a mark as text", ["$kyr"]],
  [
    "maps and sets",
    new Map<unknown, unknown>([
      [[1, 2], new Set([undefined, [3]])],
      ["b", -0],
    ]),
  ],
  ["a pattern", /a.+\/b/giu],
  ["an error", new RangeError("Too far", { cause: { code: 7 } })],
  ["big integers", { deep: [2n ** 80n] }],
  [
    "other views of bytes",
    [Uint8Array.of(1), Float64Array.of(0.5), new DataView(new ArrayBuffer(3))],
  ],
  ["a boxed value", Object("text")],
  ["long texts", [`\ufeff${"é".repeat(20_000)}`, `\ud83d${"x".repeat(20_000)}`]],
])("%s arrives as it was sent", (_, value) => {
  expect(roundTrip(value)).toStrictEqual(value);
  expect(throughText(value)).toStrictEqual(value);
  expect(throughBody(value)).toStrictEqual(value);
});

test("cycles and shared objects stay what they are", () => {
  const shared = new Date(1);
  const value = { first: new Map([[shared, Uint8Array.of(1)]]), shared, list: [] as unknown[] };
  // Both become references by number: `value` is 0 and `list` is 4, after the map, the date and
  // the bytes.
  value.list.push(value, value.list);
  const copy = throughBody(value) as typeof value;
  expect(copy.first.get(copy.shared)).toEqual(Uint8Array.of(1));
  expect(copy.list[0]).toBe(copy);
  expect(copy.list[1]).toBe(copy.list);
});

test("a small value that would expand to gigabytes is refused", () => {
  let value: unknown = "x".repeat(1000);
  // Each turn after the first adds one short reference but doubles the decoded size, so the
  // decoder's count of repeated data passes 2 ** 27 well before the outermost array.
  for (let depth = 0; depth < 30; depth++) value = [value, value];
  expect(() => roundTrip(value)).toThrow("too large");
});

test("a member called __proto__ stays a member", () => {
  // `JSON.parse` makes `__proto__` an own member, where a literal would set the prototype. The
  // `$kyr` keeps the decoder from taking its plain `JSON.parse` shortcut.
  const value = JSON.parse('{"__proto__": {"admin": true}, "x": {"$kyr": 1}}');
  const copy = roundTrip(value) as Record<string, unknown>;
  expect(copy.admin).toBeUndefined();
  expect(Object.keys(copy)).toStrictEqual(["__proto__", "x"]);
});

test("a bridge sends a blob as its bytes, whatever its size", async () => {
  const coded = createEncoder({ takesBlobs: true })([new Blob(["abc"])]);
  // Three bytes would fit, but text can't hold an unread blob.
  expect(coding.toText(coded)).toBeUndefined();
  const body = await new Blob(coding.toBody(coded)).bytes();
  expect(coding.decode(coding.fromBody(body))).toEqual([Uint8Array.of(97, 98, 99)]);
});

test.each([[() => 1], [Symbol("x")], [{ deep: [new Blob()] }]])("%s is refused", (value) => {
  expect(() => coding.encode(value)).toThrow("can't be sent");
});

test("a large value doesn't travel as text", () => {
  expect(coding.toText(coding.encode(new Uint8Array(100_000)))).toBeUndefined();
  // The string leaves the JSON as a binary part, whose bytes count towards the limit too.
  expect(coding.toText(coding.encode("x".repeat(100_000)))).toBeUndefined();
});
