/*
 * Renders a real target and overlay in the browser and compares their rectangles in the window,
 * which tests measuring, insets and scrolling together with the solver. Positioned hands its
 * options to useOverlayPosition and spreads the resulting overlayProps on an element inside a
 * Portal. Each test goes through rectsOf, which renders under a locale and measures both elements.
 */
import { type CSSProperties, useRef } from "react";
import { I18nProvider } from "react-aria/I18nProvider";
import { expect, test } from "vitest";
import { render } from "vitest-browser-react";
import { Portal } from "./portal.tsx";
import { type OverlayPlacementProps, useOverlayPosition } from "./use-overlay-position.ts";

interface Props extends OverlayPlacementProps {
  readonly portalContainer?: Element;
  readonly targetStyle?: CSSProperties;
  readonly size?: number;
}

/**
 * Unless targetStyle, spread last, overrides it, the target covers 150 to 250 across and 300 to
 * 320 down. A centred overlay of 60 px therefore starts at 200 − 30 = 170.
 */
function Positioned({ portalContainer, targetStyle, size = 60, ...options }: Props) {
  const [targetRef, overlayRef] = [useRef<HTMLDivElement>(null), useRef<HTMLDivElement>(null)];
  const { overlayProps, placement } = useOverlayPosition({
    targetRef,
    overlayRef,
    isOpen: true,
    ...options,
  });
  return (
    <>
      <div
        ref={targetRef}
        data-testid="target"
        style={{
          position: "absolute",
          left: 150,
          top: 300,
          width: 100,
          height: 20,
          ...targetStyle,
        }}
      />
      <Portal portalContainer={portalContainer}>
        <div ref={overlayRef} data-testid="overlay" data-side={placement} {...overlayProps}>
          <div style={{ width: size, height: size }} />
        </div>
      </Portal>
    </>
  );
}

async function rectsOf(props: Props, locale = "en-US") {
  const screen = await render(<Positioned {...props} />, {
    wrapper: ({ children }) => <I18nProvider locale={locale}>{children}</I18nProvider>,
  });
  // The rectangles returned below are snapshots; after a rerender or a change of style, only a new
  // call of rectOf tells where things are.
  const rectOf = (id: string) => screen.getByTestId(id).element().getBoundingClientRect();
  return { ...screen, target: rectOf("target"), overlay: rectOf("overlay"), rectOf };
}

test.each(["top", "bottom", "left", "right"] as const)(
  "lies at the %s in a scrolled page and in a scrolled container alike",
  async (placement) => {
    const opposite = { top: "bottom", bottom: "top", left: "right", right: "left" } as const;
    const container = document.createElement("div");
    // Border and scrolling both move the origin that insets are counted from: for this container,
    // originOf adds the 7 px border and subtracts the 55 and 66 px scrolled.
    container.style.cssText =
      "position: absolute; inset: 30px 40px; border: 7px solid; overflow: auto";
    container.innerHTML = `<div style="height: 3000px; width: 3000px"></div>`;
    document.body.append(container);
    document.body.style.height = "3000px";
    container.scrollTo(55, 66);
    window.scrollTo(0, 120);
    for (const portalContainer of [undefined, container]) {
      const { target, overlay, unmount } = await rectsOf({
        placement,
        offset: 8,
        portalContainer,
        // An element of the page to whose edge margins don't belong.
        targetStyle: { margin: 10 },
      });
      expect(Math.abs(target[placement] - overlay[opposite[placement]])).toBeCloseTo(8);
      // Both rounds use the same test ids, so the first pair must be gone before the second is
      // looked up.
      await unmount();
    }
    container.remove();
    document.body.style.height = "";
  },
);

test("lies over the middle of its target, if it is to", async () => {
  const { target, overlay, getByTestId } = await rectsOf({ placement: "center", offset: 8 });
  // The middles coincide: the overlay starts at 200 − 30 = 170 and at 310 − 30 = 280. The offset
  // of 8 has no effect on "center".
  expect([overlay.left - target.left, overlay.top - target.top]).toEqual([20, -20]);
  expect(getByTestId("overlay").element()).toHaveAttribute("data-side", "center");
});

test("start is where the text starts", async () => {
  const latin = await rectsOf({ placement: "bottom start" });
  expect(latin.overlay.left).toBe(latin.target.left);
  await latin.unmount();
  const arabic = await rectsOf({ placement: "bottom start" }, "ar-EG");
  expect(arabic.overlay.right).toBe(arabic.target.right);
});

test("keeps to its boundary on the axes that it is for", async () => {
  const boundary = document.createElement("div");
  boundary.style.cssText = "position: fixed; left: 200px; top: 0; width: 150px; height: 350px";
  document.body.append(boundary);
  const props = { boundaryElement: boundary, containerPadding: 0 };
  const both = await rectsOf(props);
  // Centred, it would start at 170, so it shifts to the boundary's 200. Below the target there are
  // only 350 − 320 = 30 px for its 60, so it flips and ends at 300.
  expect([both.overlay.left, both.overlay.bottom]).toEqual([200, 300]);
  await both.rerender(<Positioned {...props} boundaryAxis="horizontal" />);
  expect([both.rectOf("overlay").left, both.rectOf("overlay").top]).toEqual([200, 320]);
  await both.rerender(<Positioned {...props} boundaryAxis="vertical" />);
  expect([both.rectOf("overlay").left, both.rectOf("overlay").bottom]).toEqual([170, 300]);
  // Without bounds nothing is shifted or cut: the left edge stays at 200 − 1000 = −800.
  await both.rerender(<Positioned boundaryElement={null} size={2000} />);
  expect(both.rectOf("overlay")).toMatchObject({ left: -800, top: 320, height: 2000 });
  boundary.remove();
});

test("follows its target and its own size", async () => {
  const { rerender, getByTestId, rectOf } = await rectsOf({ placement: "top" });
  await rerender(<Positioned placement="top" targetStyle={{ width: 200 }} size={80} />);
  await expect.poll(() => rectOf("overlay")).toMatchObject({ left: 210, bottom: 300, height: 80 });
  // Set on the element itself, this width changes without a render, so the new place depends on
  // the resize being noticed. The middle moves from 250 to 200, and the left edge to 200 − 40 =
  // 160.
  (getByTestId("target").element() as HTMLElement).style.width = "100px";
  await expect.poll(() => rectOf("overlay").left).toBe(160);
});
