/*
 * Renders the spinner in a browser and checks its circles, width and accessible name for several
 * sizes and variants, then the dashes of the arc at two moments of its animation.
 */
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { ProgressSpinner } from "./progress-spinner.tsx";

// Two circles are track and arc, and one is the track alone. The ended variants show an icon
// without circles, hence no radius.
test.each([
  ["sm", "active", 2, "6", "16"],
  ["md", "active", 2, "8", "20"],
  ["sm", "inactive", 1, "6", "16"],
  ["sm", "success", 0, undefined, "16"],
  ["md", "error", 0, undefined, "20"],
] as const)(
  "%s and %s: %i circles of radius %s in %s px",
  async (size, variant, count, radius, side) => {
    const { container } = await render(
      <ProgressSpinner size={size} variant={variant} aria-label="Loading" />,
    );
    const circles = [...container.querySelectorAll("circle")];
    expect(circles).toHaveLength(count);
    expect(circles[0]?.getAttribute("r")).toBe(radius);
    expect(container.querySelector("svg")?.getAttribute("width")).toBe(side);
    await expect.element(page.getByRole("progressbar", { name: "Loading" })).toBeInTheDocument();
  },
);

test("the arc grows to three quarters of its circle and shrinks again", async () => {
  const { container } = await render(<ProgressSpinner size="sm" label="Loading" />);
  await expect.element(page.getByRole("progressbar", { name: "Loading" })).toBeInTheDocument();
  const arc = container.querySelectorAll("circle")[1] as SVGCircleElement;
  const animations = arc.getAnimations();
  // In the order of the animation property: the stretch, then the turn.
  expect(animations.map((each) => each.effect?.getComputedTiming().duration)).toEqual([1500, 2000]);
  // The time is set by hand, and 750 is the middle of the 1500 ms stretch, where the arc is
  // longest.
  const dashes = [0, 750].map((time) => {
    for (const animation of animations) animation.currentTime = time;
    return getComputedStyle(arc)
      .strokeDasharray.match(/[\d.]+/g)
      ?.map(Number);
  });
  // A radius of 6 makes a length of 12π, and the gap is that less the 1px dash.
  expect(dashes[0]?.[1]).toBeCloseTo(12 * Math.PI - 1, 2);
  expect(dashes[1]?.[0]).toBeCloseTo(9 * Math.PI, 2);
});
