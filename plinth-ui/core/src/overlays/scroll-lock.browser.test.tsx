/*
 * Tests locking the page's scrolling, both through the hook and through the functions beneath it.
 * The lock functions return a function that undoes them, and the tests check the state before and
 * after calling it. Touch gestures are simulated with dispatched events, and scrollbar
 * measurements with mocks.
 */
import { useRef } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { render } from "vitest-browser-react";
import {
  lockScrollStandard,
  lockScrollTouch,
  scrollIntoViewAboveKeyboard,
  useScrollLock,
} from "./scroll-lock.ts";

const { documentElement, body } = document;

function Locked({ root }: { root?: HTMLElement }) {
  const ref = useRef<HTMLDivElement>(null);
  useScrollLock({ root }, ref);
  return <div ref={ref} />;
}

// The mocks sit on CSS and the root element, which all tests here share, and would otherwise leak
// into the next one.
afterEach(() => vi.restoreAllMocks());

test("a document stays locked until its last overlay is gone, by the root of the first", async () => {
  // A value other than the empty one shows that unlocking brings back the earlier style rather
  // than just clearing it.
  body.style.overflow = "scroll";
  const first = await render(<Locked root={body} />);
  const second = await render(<Locked />);
  expect([documentElement.style.overflow, body.style.overflow]).toEqual(["", "hidden"]);
  await first.unmount();
  expect(body.style.overflow).toBe("hidden");
  await second.unmount();
  expect(body.style.overflow).toBe("scroll");
  body.style.overflow = "";
});

test.each([
  [true, "scrollbar-gutter", "stable"],
  [false, "padding-right", "15px"],
])("the page keeps the room of its scrollbar: %s", (isGutterSupported, property, value) => {
  vi.spyOn(CSS, "supports").mockReturnValue(isGutterSupported);
  // Pretends that a scrollbar takes up 15 px, whatever the browser really shows; that difference
  // is the padding expected where scrollbar-gutter isn't supported.
  vi.spyOn(documentElement, "clientWidth", "get").mockReturnValue(window.innerWidth - 15);
  const restore = lockScrollStandard(documentElement, false);
  expect(documentElement.style.getPropertyValue(property)).toBe(value);
  expect(documentElement.style.overflow).toBe("hidden");
  restore();
  // No inline property may be left over, not even the one that kept the room.
  expect(documentElement.style).toHaveLength(0);
});

test("fingers move what scrolls in the page, and never the page", () => {
  const fixture = document.createElement("div");
  fixture.innerHTML = `
    <p>Plain</p>
    <div id="scrolling" style="height: 50px; overflow: auto"><p style="height: 90px">Long</p></div>
    <div id="fitting" style="height: 50px; overflow: auto"><p>Short</p></div>
    <input type="range">`;
  body.append(fixture);
  const isPrevented = (selector: string, fingers = 1) => {
    const target = fixture.querySelector(selector) as Element;
    const touches = Array.from(
      { length: fingers },
      (_, identifier) => new Touch({ identifier, target }),
    );
    const init = { bubbles: true, cancelable: true, composed: true, touches };
    target.dispatchEvent(new TouchEvent("touchstart", init));
    // dispatchEvent returns false once a listener has called preventDefault, hence the negation.
    // That works only because the events are cancelable.
    return !target.dispatchEvent(new TouchEvent("touchmove", init));
  };
  const restore = lockScrollTouch(document);
  expect(isPrevented("p")).toBe(true);
  expect(isPrevented("p", 2)).toBe(false);
  expect(isPrevented("#scrolling p")).toBe(false);
  // With overflow set to auto but nothing to scroll, the box doesn't count as scrolling, and the
  // gesture is stopped as on plain text.
  expect(isPrevented("#fitting p")).toBe(true);
  expect(isPrevented("input")).toBe(false);
  restore();
  expect(isPrevented("p")).toBe(false);
  fixture.remove();
});

test("focus scrolls the field's own container, and stays near when it would be lost", async () => {
  const fixture = document.createElement("div");
  fixture.innerHTML = `
    <div tabindex="-1"><div id="box" style="height: 100px; overflow: auto">
      <div style="height: 400px"></div><input><div style="height: 400px"></div>
    </div></div>`;
  body.append(fixture);
  const box = fixture.querySelector("#box") as HTMLElement;
  const field = fixture.querySelector("input") as HTMLElement;
  const restore = lockScrollTouch(document);
  field.focus();
  // Centring a field about 20 px high in the 100 px box takes 400 + 10 − 50 = 360 px. Rounding to
  // tens allows for fields of slightly different height.
  await expect.poll(() => Math.round(box.scrollTop / 10)).toBe(36);
  field.blur();
  // A plain blur would leave the body active; under the lock, focus goes to the focusable element
  // around the field.
  expect(document.activeElement).toBe(fixture.querySelector("[tabindex]"));
  restore();
  scrollIntoViewAboveKeyboard(field, document);
  // Bringing the field into view may scroll its box, but the page has to stay where it is.
  expect(window.scrollY).toBe(0);
  fixture.remove();
});
