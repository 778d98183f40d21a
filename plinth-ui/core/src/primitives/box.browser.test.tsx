/*
 * Renders the box in a browser to check how it splits its props, and what it is when it gets none.
 */
import { expect, test } from "vitest";
import { render } from "vitest-browser-react";
import { atomicClasses } from "../styles/atomic-classes.ts";
import { Box } from "./box.tsx";

test("a box turns its style props into classes and passes all others to its element", async () => {
  const looks = { padding: "lg", color: "text.secondary" } as const;
  const { container } = await render(
    <Box elementType="a" href="#there" id="here" className="own" {...looks}>
      Go
    </Box>,
  );
  // The list of attribute names is exact, so a style prop that leaked through to the link would
  // fail the test.
  const link = container.querySelector("a");
  expect(link?.className).toBe(`${atomicClasses(looks)} PlinthUI-Box own`);
  expect(link?.getAttributeNames().sort()).toEqual(["class", "href", "id"]);
  expect(link?.textContent).toBe("Go");
  // Changing the variable on the link shows that its padding class reads it.
  link?.style.setProperty("--plu-spacing-lg", "7px");
  expect(getComputedStyle(link as Element).padding).toBe("7px");
});

test("a plain box is an empty div", async () => {
  const { container } = await render(<Box />);
  expect(container.innerHTML).toBe('<div class="PlinthUI-Box"></div>');
});
