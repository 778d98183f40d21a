import { expect, test } from "vitest";
import { DEFAULT_REDACT_LIMITS, redactAccountEmail, redactForTrace } from "./redact.ts";

const redact = (value: unknown) => redactForTrace(value, DEFAULT_REDACT_LIMITS, "/home/ada");
const prose = (length: number) => "word ".repeat(length).slice(0, length);
const chars = (length: number) => "a1B2".repeat(length).slice(0, length);

test.each([
  `-----BEGIN RSA PRIVATE KEY-----\nabc\n-----END RSA PRIVATE KEY-----`,
  `eyJ${chars(10)}.eyJ${chars(10)}.${chars(10)}`,
  ...["sk-ant-", "tvr_live_", "ghp_", "github_pat_", "glpat-", "ya29.", "xoxb-", "rk_test_"].map(
    (prefix) => prefix + chars(30),
  ),
  `AKIA${"A1".repeat(8)}`,
  `AIza${chars(35)}`,
  `hf_${chars(30)}`,
  `npm_${chars(36)}`,
  `https://hooks.slack.com/services/T0/B0/${chars(9)}`,
])("the secret form %s is replaced whole", (secret) => {
  expect(redact(`use ${secret} now`)).toBe("use [REDACTED] now");
});

test.each([
  ["Authorization: Bearer abc\nnext", "Authorization: §\nnext"],
  ['{"Cookie": "a=b; c=d"}', '{"Cookie": "§"}'],
  [`Bearer \t${chars(16)}`, "Bearer §"],
  ["postgres://ada:hunter2@db/x", "postgres://ada:§@db/x"],
  ['run --db-password="a b" --token x1 -v', "run --db-password=§ --token § -v"],
  ["curl -u ada:hun:ter -s", "curl -u ada:§ -s"],
  [
    "env['DB_PASS'] => 'a b'; OPENAI_API_KEY=abc&x=1",
    "env['DB_PASS'] => '§'; OPENAI_API_KEY=§&x=1",
  ],
  [
    String.raw`{"body":"{\"clientSecret\":\"abc\"}"}`,
    String.raw`{"body":"{\"clientSecret\":\"§\"}"}`,
  ],
  ["see https://a.example/x?access_token=abcd&y", "see https://a.example/x?access_token=§&y"],
  ["-----BEGIN PRIVATE KEY-----\nnever ends", "§"],
])("%s loses its secret", (text, expected) => {
  expect(redact(text)).toBe(expected.replaceAll("§", "[REDACTED]"));
});

test.each([
  "Bearer abcdefghijklmnopqrstuvwxyz",
  "docker run -u 1000:1000 image",
  "sk-without-any-digit-in-its-name",
  "token_count: 1234, key=value",
  prose(12_000),
])("a harmless text stays, case %#", (text) => {
  expect(redact(text)).toBe(text);
});

test.each([
  [`data:application/pdf;base64,${chars(3000)}==`, "[base64 ~3 KiB]"],
  ["![x](data:image/png;base64,AAAA) /home/ada/a.md", "![x]([image ~1 KiB]) ~/a.md"],
  ['"data:image/svg+xml;utf8,<svg a="b c"><\\/svg>" end', '"[image ~1 KiB]" end'],
  ['"data:image/svg+xml,<svg open" end', '"[image ~1 KiB]" end'],
  [`a: ${`${chars(76)}\r\n`.repeat(20)}ab== b`, "a: [base64 ~2 KiB] b"],
  [`a: ${chars(20 << 20)} b`, "a: [base64 ~20480 KiB] b"],
  [`a: ${`${chars(63)}\n`.repeat(1 << 18)}`, "a: [base64 ~16384 KiB]"],
])("an embedded payload becomes its size, case %#", (text, expected) => {
  expect(redact(text)).toBe(expected);
});

test("a long text is cut, and no piece of a secret at the cut or the window's end survives", () => {
  expect(redact(prose(20_000))).toBe(`${prose(12_000)}…[truncated 8000 chars]`);
  expect(redact(prose(12_300))).toBe(`${prose(12_000)}…[truncated 300 chars]`);
  expect(redact(`${prose(11_990)}sk-${chars(40)} ${prose(9000)}`)).not.toContain("sk-");
  const shrinks = `sk-${chars(1500)} ${prose(10_995)} sk-${chars(40)}`;
  expect(redact(shrinks)).not.toContain("sk-");
});

test("values of every kind become bounded JSON", () => {
  const secrets = { apiKey: { a: 1 }, sessionKey: 7, db_pass: "x", APIKey: "x", mytoken: "x" };
  const harmless = { api_key_name: "x", tokenCount: 1, maxTokens: 2, key: "x", pass: true };
  expect(Object.values(redact(secrets)!)).toEqual(Array(5).fill("[REDACTED]"));
  expect(redact(harmless)).toEqual(harmless);
  expect(redact([undefined, 5n, new Date(0), Buffer.alloc(10), Number.NaN, new Error()])).toEqual([
    ...[null, "5", "1970-01-01T00:00:00.000Z", "[bytes 10]"],
    ...["[unrepresentable]", "[unrepresentable]"],
  ]);
  expect(redact({ type: "IMAGE", data: "x" })).toHaveProperty("data", "[image ~1 KiB]");
  expect(redact({ type: "image", data: 3 })).toHaveProperty("data", 3);
  expect(redact(Array(250).fill(1))).toEqual([...Array(200).fill(1), "[…50 more items]"]);
  expect(redact({ ...Array(201).fill(1) })).toEqual({ ...Array(200).fill(1), "…": "1 more keys" });
  const cycle: unknown[] = [];
  cycle.push(cycle);
  expect(JSON.stringify(redact(cycle))).toBe(`${"[".repeat(12)}"[depth limit]"${"]".repeat(12)}`);
});

test.each([
  ["to ADA+x@firm.example.", "to [account email]."],
  ["ada+x@fir…[truncated 9 chars]", "[account email]…[truncated 9 chars]"],
  ["ada+x@other", "[account email]other"],
  ["ada…[truncated 9 chars]", "[account email]…[truncated 9 chars]"],
  ["ada and ad…[truncated 9 chars]", "ada and ad…[truncated 9 chars]"],
])("the account's address leaves %s", (text, expected) => {
  expect(redactAccountEmail(text, " ada+x@firm.example ")).toBe(expected);
  expect(redactAccountEmail(text, " ")).toBe(text);
});
