/*
 * Checks the acknowledgements in the finished build, so the app must be built before these tests
 * run.
 */
import { readFileSync } from "node:fs";
import {
  ACKNOWLEDGEMENTS_FILE,
  AcknowledgementsSchema,
  ChromiumCreditsSchema,
} from "@kyr/desktop-protocol/acknowledgements.ts";
import { expect, test } from "vitest";

/**
 * The path is relative to the working directory, which must be the one that holds `out`.
 */
const built = (file: string) => JSON.parse(readFileSync(`out/renderer/${file}`, "utf8"));

test("the build lists what its bundles contain, each with the text of its licence", () => {
  const { notices } = AcknowledgementsSchema.parse(built(ACKNOWLEDGEMENTS_FILE));
  const names = notices.map(({ name }) => name);
  // One each of the page, the main process, the harness and the PDF viewer.
  const bundled = ["react-dom", "@sentry/node", "@earendil-works/pi-agent-core", "pdfjs-dist"];
  expect(names).toEqual(expect.arrayContaining(bundled));
  expect(names.filter((name) => /^(@kyr\/|vitest|playwright|typescript)/.test(name))).toEqual([]);
  // Comparing the short notices with an empty list makes a failure show which ones they are.
  expect(notices.filter(({ text }) => text.length < 400)).toEqual([]);
});

test("the build holds the credits of the machine's Chromium as plain text", () => {
  // The inner call reads the name of the credits file, and the outer one opens that file.
  const { components } = ChromiumCreditsSchema.parse(built(built(ACKNOWLEDGEMENTS_FILE).chromium));
  expect(components).toContainEqual({
    name: expect.stringMatching(/^zlib$/i),
    homepage: expect.stringMatching(/^http/),
    text: expect.stringContaining("Mark Adler"),
  });
  // An address in angle brackets must survive; escaped or stripped brackets wouldn't match.
  expect(components.some(({ text }) => /<\S+@\S+>/.test(text))).toBe(true);
});
