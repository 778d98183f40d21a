/*
 * Two tests that depend on their order: the first leaves a hovered pointer, a stored value and a
 * smaller viewport behind, and the second passes only if all of that was reset in between.
 */
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";

/** Fills the page, so that the pointer is over it wherever it lies. */
function coverPage(): HTMLElement {
  document.body.innerHTML = '<div style="position:fixed;inset:0"></div>';
  return document.body.firstElementChild as HTMLElement;
}

test("a test may leave the pointer, stored values and another size in the page", async () => {
  const cover = coverPage();
  await userEvent.hover(cover);
  localStorage.setItem("left", "behind");
  expect(cover.matches(":hover")).toBe(true);
  await page.viewport(300, 200);
});

test("the next one starts without them", async () => {
  const cover = coverPage();
  // `requestAnimationFrame` receives the promise's resolve function, so each of these lines waits
  // one frame, and a leftover hover has time to show on the new cover.
  await new Promise(requestAnimationFrame);
  await new Promise(requestAnimationFrame);
  expect(cover.matches(":hover")).toBe(false);
  expect(localStorage).toHaveLength(0);
  expect([innerWidth, innerHeight]).toEqual([414, 896]);
});
