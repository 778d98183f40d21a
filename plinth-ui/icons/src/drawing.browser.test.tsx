/*
 * Renders one icon in a real browser to check the size, colour and accessibility attributes that
 * the shared drawing gives it. Computed styles are needed because the defaults, 1em and
 * currentColor, only resolve against the surrounding text.
 */
import { expect, test } from "vitest";
import { render } from "vitest-browser-react";
import { CloseIcon } from "./icons-16.tsx";

test("an icon takes the size and colour of the text around it", async () => {
  const { container } = await render(
    <p style={{ fontSize: 30, color: "rgb(1, 2, 3)" }}>
      <CloseIcon className="mine" />
      <CloseIcon size={12} width="20" />
    </p>,
  );
  const [icon, wide] = container.querySelectorAll("svg");
  const { width, height, fill } = getComputedStyle(icon as Element);
  expect([width, height, fill]).toEqual(["30px", "30px", "rgb(1, 2, 3)"]);
  expect(icon).toHaveClass("mine");
  // Attributes are spread after `size`, so the explicit width of 20 replaces 12 while the height
  // stays 12.
  expect([wide?.getAttribute("width"), wide?.getAttribute("height")]).toEqual(["20", "12"]);
});

test("only a drawing with a name is there for screen readers", async () => {
  const { container } = await render(
    <>
      <CloseIcon />
      <CloseIcon aria-label="Close" />
      <CloseIcon aria-hidden={false} />
    </>,
  );
  // The fragment adds no element, so the icons are the container's own children. An explicit
  // `false` also overrides the computed `true`, and React writes it as text.
  const hidden = Array.from(container.children, (icon) => icon.getAttribute("aria-hidden"));
  expect(hidden).toEqual(["true", null, "false"]);
});

test("a title names the drawing", async () => {
  const { getByRole, container } = await render(
    <CloseIcon title="Close" titleId="t1" role="img" />,
  );
  await expect.element(getByRole("img", { name: "Close" })).toBeInTheDocument();
  expect(container.querySelector("svg")?.firstElementChild?.id).toBe("t1");
});
