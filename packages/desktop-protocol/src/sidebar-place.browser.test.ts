/*
 * Runs the sidebar keeper in a real layout, with a fake viewer whose state changes reach the
 * listeners synchronously. The keeper is rebuilt in global scope, so a use of any import or
 * constant of its module would throw here. Each test opens the sidebar, narrows the scroll
 * container as a new layout would, then changes page, offset or sidebar and looks at the outcome.
 * The order matters: the keeper measures width and offset at the opening, so the narrowing has to
 * come after it.
 */
import { stopClock } from "@kyr/test-kit/stop-timers.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  keepPlaceAcrossSidebar,
  type PlacedViewer,
  type PlacedViewState,
} from "./sidebar-place.ts";

// The keeper also travels as text, so it is tested as rebuilt from its text.
const keepPlace: typeof keepPlaceAcrossSidebar = new Function(
  `return ${keepPlaceAcrossSidebar.toString()}`,
)();

let scroller: HTMLElement;
let viewer: ReturnType<typeof createViewer>;

/** A viewer whose layout is this test's: a scroll container and a view state. */
function createViewer(contentDocument: Document) {
  const listeners = new Set<(next: PlacedViewState, previous: PlacedViewState) => void>();
  let state = stateWith(null, 3);
  // The state is replaced before the listeners run, because the keeper calls setViewState from
  // inside its listener. That nested change must start from the new page and must not be
  // overwritten afterwards.
  function change(next: PlacedViewState) {
    const previous = state;
    state = next;
    for (const listener of listeners) listener(next, previous);
  }
  return {
    contentDocument,
    addEventListener: (_: string, listener) => listeners.add(listener),
    removeEventListener: (_: string, listener) => listeners.delete(listener),
    setViewState: (update) => change(update(state)),
    page: () => state.currentPageIndex,
    show: (sidebarMode: string | null, page = state.currentPageIndex) =>
      change(stateWith(sidebarMode, page)),
  } satisfies PlacedViewer & Record<string, unknown>;
}

function stateWith(sidebarMode: string | null, currentPageIndex: number): PlacedViewState {
  return {
    sidebarMode,
    currentPageIndex,
    set: (_, page) => stateWith(sidebarMode, page),
  };
}

const frame = () => new Promise(requestAnimationFrame);
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

beforeEach(() => {
  stopClock();
  // 2000px of content in a 100px box makes the offset 700 reachable.
  document.body.innerHTML =
    '<div class="Ormskel-Scroll" style="width:400px;height:100px;overflow:auto"><div style="height:2000px"></div></div>';
  scroller = document.querySelector<HTMLElement>(".Ormskel-Scroll")!;
  scroller.scrollTop = 700;
  viewer = createViewer(document);
});
let release = () => {};
// Ends the keeper of the test, so that it neither listens nor restores during the next one.
afterEach(() => release());

/**
 * At 50px, four times the width is 200, below the former 400 or so, which counts as squeezed. At
 * 200px it is 800, which doesn't.
 */
function openSidebar(width: string) {
  release = keepPlace(viewer);
  viewer.show("thumbnails");
  scroller.style.width = width;
}

/** The period begins with the first frame that has the sidebar. */
async function endGracePeriod() {
  await frame();
  vi.advanceTimersByTime(400);
}

test("the first jump after the sidebar has narrowed the pages is undone, a second one is the person's", () => {
  openSidebar("50px");
  viewer.show("thumbnails", 9);
  expect(viewer.page()).toBe(3);
  viewer.show("thumbnails", 9);
  expect(viewer.page()).toBe(9);
});

test("a jump after the grace period is the person's", async () => {
  openSidebar("50px");
  await endGracePeriod();
  viewer.show("thumbnails", 9);
  expect(viewer.page()).toBe(9);
});

test("a jump while the pages keep their room is the person's", () => {
  openSidebar("200px");
  viewer.show("thumbnails", 9);
  expect(viewer.page()).toBe(9);
});

test("closing the sidebar returns to the offset, also when a late layout throws it to the top", async () => {
  openSidebar("50px");
  scroller.scrollTop = 0;
  viewer.show(null);
  await frame();
  // The container is still 50px wide, so the keeper waits instead of writing the offset.
  expect(scroller.scrollTop).toBe(0);
  scroller.style.width = "400px";
  await frame();
  await frame();
  expect(scroller.scrollTop).toBe(700);
  // The offset has landed by now; for a few more frames the keeper still corrects a fall to the
  // top.
  scroller.scrollTop = 0;
  await frame();
  await frame();
  expect(scroller.scrollTop).toBe(700);
});

test("nothing is restored once the person has turned the page", async () => {
  openSidebar("50px");
  await endGracePeriod();
  // Turning the page after the grace period drops the held page, so closing finds nothing to
  // restore.
  viewer.show("thumbnails", 9);
  scroller.scrollTop = 0;
  viewer.show(null);
  scroller.style.width = "400px";
  await pause(100);
  expect(scroller.scrollTop).toBe(0);
});
