/*
 * Feeds small stylesheets to `gatherStyleLayers` and compares the text that comes back, with and
 * without rules of the design system.
 */
import { expect, test } from "vitest";
import { gatherStyleLayers } from "./gather-style-layers.ts";

/**
 * Spacing doesn't count, but a space lost between two values would go unnoticed too.
 */
const compact = (css: string) => css.replace(/\s+/g, "");

test("gathers the design system's rules into one block for each layer", () => {
  const css = `
    @layer plu, utilities;
    body { margin: 0 }
    @layer plu.plu-base; @layer plu;
    @layer plu.plu-base { .atomic { gap: 0 } }
    @keyframes spin { to { rotate: 1turn } }
    @keyframes slide { to { left: 0 } }
    @layer plu { .grip { width: 8px } @media (pointer: coarse) { .grip { width: 24px } } }
    @layer plu.plu-variants { .busy { animation: spin 1s linear } }
    @layer utilities { .p-4 { padding: 1rem } }
    @layer plu { @layer plu-base { .frame { gap: 1px } } @layer plu-reset { .bare { all: unset } } }
  `;
  // `spin` moves in because `.busy` names it, while `slide` stays outside. `.frame`, nested in
  // `plu`, joins `.atomic` in `plu-base`.
  expect(compact(gatherStyleLayers(css))).toBe(
    compact(`
      @layer plu, utilities;
      body { margin: 0 }
      @layer plu {
        @layer plu-reset { .bare { all: unset } }
        @layer plu-base { .atomic { gap: 0 } .frame { gap: 1px } }
        @layer plu-variants { .busy { animation: spin 1s linear } }
        @layer plu-compound-variants {}
        .grip { width: 8px }
        @media (pointer: coarse) { .grip { width: 24px } }
        @keyframes spin { to { rotate: 1turn } }
      }
      @keyframes slide { to { left: 0 } }
      @layer utilities { .p-4 { padding: 1rem } }
    `),
  );
});

test("leaves a stylesheet without the design system as it is", () => {
  const css = "@layer base{a{color:red}}";
  // Compared without `compact`, since the input is returned unprinted.
  expect(gatherStyleLayers(css)).toBe(css);
});
