/*
 * Runs `runEvaluate` against a `node:vm` context in place of a browser page, so the composed
 * program text is really parsed and executed. `pageWith` sets up the globals that a viewer would
 * publish. Its `evaluate` goes through the runner, while its `runScript` looks at the page from
 * outside, which shows whose labels remain after a script.
 */
import { createContext, runInContext } from "node:vm";
import { expect, test } from "vitest";
import { type EvaluateRequest, resolveEvaluateBudget, runEvaluate } from "./evaluate.ts";

/**
 * The private field makes the document's methods throw when `this` is a proxy, and a proxy
 * directly over the frozen editor could not swap its functions. `shows` compares by identity, so
 * it holds only if the wrapper inside its argument was unwrapped.
 */
const WORD_ENGINE = `
  globalThis.newDocument = () => new (class {
    #participant = { id: 7, author: "Ann" };
    getParticipant() { return this.#participant; }
    setParticipant(participant) { this.#participant = participant; }
    async transaction(work, options) { return options; }
  })();
  let shown = newDocument(), author = "Ann";
  const editor = Object.freeze({
    getAuthor: () => author,
    setAuthor: (next) => { author = next; },
    currentDocument: () => shown,
    setCurrentDocument: (next) => { shown = next; },
    shows: ({ document }) => document === shown,
  });
  globalThis.labels = () => JSON.stringify([author, shown.getParticipant()]);
  globalThis.__kyrViewer = { editor, get document() { return shown; } };`;

const PERSONS_LABELS = JSON.stringify(["Ann", { id: 7, author: "Ann" }]);
const AGENTS_LABELS = PERSONS_LABELS.replaceAll("Ann", "AI");

function pageWith(setUp: string) {
  // A new context lacks `structuredClone`, and without it every result would end as
  // `NotCloneable`.
  const context = createContext({ structuredClone });
  const runScript = async (source: string) => runInContext(source, context);
  runInContext(setUp, context);
  const evaluate = (source: string, request: Partial<EvaluateRequest> = {}) =>
    runEvaluate({ runScript }, { source, whenAbandoned: () => "It hangs.", ...request });
  return { runScript, evaluate };
}

test("a script gets the context and its argument, and sees none of the runner's names", async () => {
  const { evaluate } = pageWith("__kyrViewer = { instance: { pages: 3 } }");
  // The trailing line comment would swallow the program's closing brackets if they shared its
  // line.
  const source = "async ({ instance }, arg) => [instance.pages, arg, typeof program] // done";
  expect(await evaluate(source, { arg: "a\u2028b" })).toEqual([3, "a\u2028b", "undefined"]);
  expect(await evaluate("() => typeof __kyrAuthorScope", { author: "AI" })).toBe("undefined");
});

// `Object(null)` has neither name nor message, so `throw null` falls back to "Error" and "null".
// The last source breaks the whole program, so its error comes from the parser and not from an
// envelope.
test.for([
  ["() => ({ f() {} })", "NotCloneable", "process boundary ([object Object])"],
  ["() => { throw 'plain' }", "Error", "plain"],
  ["() => { throw null }", "Error", "null"],
  ["async () => { throw new RangeError('far') }", "RangeError", "far"],
  ["() => {", "SyntaxError", "Unexpected"],
] as const)("%s fails as %s", async ([source, name, message]) => {
  const { evaluate } = pageWith("__kyrViewer = { instance: {} }");
  await expect(evaluate(source)).rejects.toMatchObject({
    name,
    message: expect.stringContaining(message),
  });
});

test("nothing runs without a document, or beyond the ceiling", async () => {
  await expect(pageWith("__kyrViewer = {}").evaluate("() => 1")).rejects.toMatchObject({
    name: "NoDocumentMounted",
  });
  expect([undefined, 120_000].map(resolveEvaluateBudget)).toEqual([30_000, 120_000]);
  expect(() => resolveEvaluateBudget(120_001)).toThrow("a 120.001s budget");
});

test("edits are recorded under the agent's label, whatever the script says", async () => {
  const { evaluate, runScript } = pageWith(WORD_ENGINE);
  const source = `async ({ editor, document }) => [
    labels(),
    await editor.currentDocument().transaction(null, { review: { author: "Boss" } }),
    editor.currentDocument() === document,
    editor.shows({ document }),
    (editor.setCurrentDocument(newDocument()), labels()),
  ]`;
  expect(await evaluate(source, { author: "AI" })).toEqual([
    AGENTS_LABELS,
    { review: { author: "AI" } },
    true,
    true,
    AGENTS_LABELS,
  ]);
  // Reading `document` in the parameter list is what relabels the participant, because the context
  // wraps it on access.
  const labels = "({ document }) => JSON.parse(labels())";
  expect(await evaluate(labels, { author: "AI", agentSince: 5 })).toEqual([
    "AI",
    { id: 7, author: "AI", agentSince: 5 },
  ]);
  expect(await runScript("labels()")).toBe(PERSONS_LABELS);
});

test("the person's labels return when the last script has ended or was abandoned", async () => {
  const { evaluate, runScript } = pageWith(WORD_ENGINE);
  const waiting = evaluate("({ document }) => new Promise((end) => { globalThis.end = end; })", {
    author: "AI",
  });
  const hanging = "(context) => new Promise(() => { globalThis.late = context; })";
  await expect(evaluate(hanging, { author: "AI", timeoutMs: 5 })).rejects.toThrow(
    "evaluate did not finish within 5ms and was abandoned. It hangs.",
  );
  // The abandoned scope has ended, but the waiting script's token is still active and keeps the
  // agent's labels.
  expect(await runScript("labels()")).toBe(AGENTS_LABELS);
  await runScript("end()");
  await waiting;
  // The late script first reads its document here, after its scope, and must not label it again.
  expect(await runScript("late.document, labels()")).toBe(PERSONS_LABELS);
});
