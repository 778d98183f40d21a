import { compare } from "@kyr/test-kit/bench.ts";
import { openBuiltGallery } from "./built-gallery.ts";

const FRAMES = 120;
/** As far as a quick turn of the wheel takes a list in one frame, in px. All rounds get to its end. */
const STEP = 350;

const gallery = await openBuiltGallery();

for (const example of ["Virtualized", "VirtualizedSections"]) {
  const page = await gallery.browser.newPage();
  await page.goto(`${gallery.stage}?page=unsafe-list-box&example=${example}`);
  await page.locator(".PlinthUI-ListBox-Option").first().waitFor();
  await page.evaluate(addPlainElement);
  await compare({
    name: `${example}: scrolling through 10,000 options against a plain element`,
    limit: 1.1,
    subject: () => page.evaluate(scrollOn, [".PlinthUI-ListBox", FRAMES, STEP] as const),
    baseline: () => page.evaluate(scrollOn, ["#plain", FRAMES, STEP] as const),
  });
  await page.close();
}
await gallery.close();

/** Adds an element as high as the list that does nothing but scroll. */
function addPlainElement() {
  const plain = document.createElement("div");
  plain.id = "plain";
  plain.style.cssText = "height: 360px; width: 260px; overflow: auto";
  plain.innerHTML = '<p style="height: 360000px; margin: 0">Page</p>';
  document.body.append(plain);
}

/**
 * Scrolls in every frame, on from where the last round ended, so that the list has never laid out what
 * comes. Each frame that is dropped makes it last longer.
 */
async function scrollOn([selector, frames, step]: readonly [string, number, number]) {
  const element = document.querySelector(selector)!;
  for (let count = 0; count < frames; count++) {
    await new Promise(requestAnimationFrame);
    element.scrollTop += step;
  }
}
