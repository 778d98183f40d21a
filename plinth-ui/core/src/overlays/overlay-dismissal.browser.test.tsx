/*
 * Tests in a real browser how overlays close on presses outside, on Escape and on loss of focus.
 * `renderNested` opens one overlay from within another, above a page button that records the
 * events reaching it. The tests then act through real input or, where they need part of a press or
 * an odd order of events, through `dispatch`. They check which overlays are left and, in some
 * cases, what got through to the page.
 */
import { type ReactNode, useRef, useState } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { type OverlayDismissalOptions, useOverlayDismissal } from "./overlay-dismissal.ts";
import { OverlayPortal } from "./portal.tsx";

interface Props extends Partial<OverlayDismissalOptions> {
  readonly name: string;
  readonly children?: ReactNode;
}

/** An open overlay with a button of its name; what is nested in it opens after it. */
function Surface({ name, children, ...options }: Props) {
  const [isOpen, setIsOpen] = useState(true);
  const ref = useRef<HTMLDivElement>(null);
  const onClose = () => setIsOpen(false);
  // The test's options come last, so they add to or replace the two given here.
  const { overlayProps } = useOverlayDismissal({ isOpen, onClose, ...options }, ref);
  if (!isOpen) return null;
  return (
    <OverlayPortal>
      <div {...overlayProps} ref={ref} style={{ padding: 10 }}>
        <button type="button">{name}</button>
        {children}
      </div>
    </OverlayPortal>
  );
}

/** A button that opens its content. */
function Opener({ children }: { children: ReactNode }) {
  // Mounts the nested overlay later than the one around it. React runs the effects of children
  // before those of their parents, so mounting both at once would put the inner one below the
  // outer one in the stack.
  const [isThere, setIsThere] = useState(false);
  if (isThere) return children;
  return (
    <button type="button" onClick={() => setIsThere(true)}>
      Open
    </button>
  );
}

const record = vi.fn();
beforeEach(() => record.mockClear());

const page = (
  <button
    type="button"
    style={{ position: "absolute", top: 300 }}
    onPointerDown={() => record("pointerdown")}
    onClick={() => record("click")}
    onKeyDown={({ key }) => record(key)}
  >
    Page
  </button>
);

async function renderNested(upper: Partial<Props> = {}) {
  const screen = await render(
    <>
      {page}
      <Surface name="Lower" isDismissable>
        <Opener>
          <Surface name="Upper" isDismissable {...upper} />
        </Opener>
      </Surface>
    </>,
  );
  await screen.getByText("Open").click();
  // Looks at the page anew on each call, so one function serves before and after a change.
  const shown = () =>
    ["Lower", "Upper"].filter((name) => screen.getByText(name).elements().length > 0);
  return { ...screen, shown };
}

/** Sends events, and waits until what they change is drawn. */
async function dispatch(target: Element, ...events: [type: string, init?: PointerEventInit][]) {
  // The browser adds nothing to events sent this way: a pointerdown moves no focus, and no click
  // follows unless it is listed.
  for (const [type, init] of events) {
    target.dispatchEvent(new PointerEvent(type, { bubbles: true, composed: true, ...init }));
  }
  await new Promise(requestAnimationFrame);
}

test("a press outside closes the topmost overlay alone, and reaches nothing else", async () => {
  const { getByText, shown } = await renderNested();
  await getByText("Page").click();
  expect(shown()).toEqual(["Lower"]);
  await getByText("Page").click();
  expect(shown()).toEqual([]);
  // The first two clicks each closed an overlay and were stopped on their way down. The third
  // finds none open and arrives as usual.
  expect(record).not.toHaveBeenCalled();
  await getByText("Page").click();
  expect(record.mock.calls).toEqual([["pointerdown"], ["click"]]);
});

test("Escape closes the overlay that has the focus, if it is the topmost", async () => {
  const { getByText, shown } = await renderNested();
  getByText("Lower").element().focus();
  await userEvent.keyboard("{Escape}");
  // The focused overlay handled the key, but "Upper" is on top of the stack, so nothing closes.
  expect(shown()).toEqual(["Lower", "Upper"]);
  getByText("Upper").element().focus();
  await userEvent.keyboard("{Escape}");
  expect(shown()).toEqual(["Lower"]);
});

test.each([
  [true, ["Lower", "Upper"], 1],
  [false, ["Lower"], 0],
])(
  "Escape goes on to the rest of the page only where it is disabled: %s",
  async (isKeyboardDismissDisabled, left, calls) => {
    // On the window, where a bubbling event arrives last, it counts the key presses that were not
    // stopped on the way.
    const listener = vi.fn();
    window.addEventListener("keydown", listener);
    const { getByText, shown } = await renderNested({ isKeyboardDismissDisabled });
    getByText("Upper").element().focus();
    await userEvent.keyboard("{Escape}");
    expect(shown()).toEqual(left);
    expect(listener).toHaveBeenCalledTimes(calls);
    window.removeEventListener("keydown", listener);
  },
);

test("a press that began on an overlay now gone closes nothing more", async () => {
  const { getByText, shown } = await renderNested();
  const target = getByText("Page").element();
  await dispatch(target, ["pointerdown"]);
  getByText("Upper").element().focus();
  await userEvent.keyboard("{Escape}");
  expect(shown()).toEqual(["Lower"]);
  // "Lower" is the topmost by now, but "Upper" was when the press began, and only the topmost of
  // that moment may close.
  await dispatch(target, ["click"]);
  expect(shown()).toEqual(["Lower"]);
});

test("a pen closes one overlay when it is lifted, and the click after it none", async () => {
  const { getByText, shown } = await renderNested();
  const pen = { pointerType: "pen" };
  const target = getByText("Page").element();
  await dispatch(target, ["pointerdown", pen], ["pointerup", pen]);
  expect(shown()).toEqual(["Lower"]);
  // Lifting the pen has completed the press and reset its mark, so this click counts as no press.
  // Otherwise it could go on to close "Lower".
  await dispatch(target, ["click", pen]);
  expect(shown()).toEqual(["Lower"]);
});

test("a press that ends outside the window leaves the next one alone", async () => {
  const { getByText, shown } = await renderNested();
  await dispatch(getByText("Page").element(), ["pointerdown"]);
  // Selecting text up to somewhere outside ends with a click on what is around both places.
  await dispatch(getByText("Upper").element(), ["pointerdown"]);
  // For "Upper", the second press began inside and replaced the unfinished first one, so the click
  // doesn't count. "Lower" wasn't the topmost when that press began.
  await dispatch(document.body, ["click"]);
  expect(shown()).toEqual(["Lower", "Upper"]);
});

test.each<[string, { button?: number; topLayer?: string }, Partial<Props>]>([
  ["of the second button", { button: 2 }, {}],
  ["on a notification above everything", { topLayer: "true" }, {}],
  ["where the caller forbids it", {}, { shouldCloseOnInteractOutside: () => false }],
  ["outside an overlay that isn't dismissable", {}, { isDismissable: false }],
])("a press %s closes nothing and goes through", async (_, { button, topLayer }, options) => {
  const screen = await render(
    <>
      {page}
      <Surface name="Lower" isDismissable {...options} />
    </>,
  );
  const target = screen.getByText("Page").element() as HTMLElement;
  // Becomes the attribute `data-react-aria-top-layer`, by which such elements are told from the
  // rest of the page.
  if (topLayer) target.dataset.reactAriaTopLayer = topLayer;
  await dispatch(target, ["pointerdown", { button }], ["click", { button }]);
  // Shows that the press wasn't held back. An overlay that stays open could still have swallowed
  // it.
  expect(record).toHaveBeenCalledWith("pointerdown");
  await expect.element(screen.getByText("Lower")).toBeInTheDocument();
});

test("focus that moves away closes; focus that is lost or moves to a nested overlay does not", async () => {
  const screen = await render(
    <>
      {page}
      <Surface name="Lower" shouldCloseOnBlur>
        <Surface name="Upper" />
      </Surface>
    </>,
  );
  const focus = (name: string) => screen.getByText(name).element().focus();
  focus("Lower");
  focus("Upper");
  focus("Lower");
  // Moves the focus to no other element, so the blur has no `relatedTarget` and is ignored.
  screen.getByText("Lower").element().blur();
  await expect.element(screen.getByText("Lower")).toBeInTheDocument();
  focus("Lower");
  // This time the focus has a new place outside both overlays. "Lower" closes although "Upper" is
  // open too, since closing on blur doesn't ask which one is topmost.
  focus("Page");
  await expect.element(screen.getByText("Lower")).not.toBeInTheDocument();
});
