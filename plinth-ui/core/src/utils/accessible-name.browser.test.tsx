/*
 * Renders an output element whose content is the name that the hook returns, so its text shows the
 * hook's latest result. Labels are added to the body by hand, outside React, so the hook learns of
 * them only through its MutationObserver, and the tests poll for the outcome.
 */
import { useRef } from "react";
import { expect, test } from "vitest";
import { render } from "vitest-browser-react";
import { useAccessibleNameText } from "./accessible-name.ts";

function Named(props: { "aria-label"?: string; "aria-labelledby"?: string }) {
  const ref = useRef<HTMLOutputElement>(null);
  const name = useAccessibleNameText(props, ref);
  return (
    <output ref={ref} {...props}>
      {name}
    </output>
  );
}

test("follows the elements that name it: their text, their removal and their late arrival", async () => {
  const { container, rerender } = await render(<Named aria-labelledby="first  second" />);
  const shown = () => container.querySelector("output")?.textContent;
  expect(shown()).toBe("");
  const first = document.createElement("p");
  first.id = "first";
  first.textContent = "Cited";
  document.body.append(first);
  await expect.poll(shown).toBe("Cited");
  const second = document.createElement("p");
  second.id = "second";
  second.textContent = "pages";
  document.body.append(second);
  await expect.poll(shown).toBe("Cited pages");
  first.firstChild?.replaceWith("Read");
  await expect.poll(shown).toBe("Read pages");
  first.remove();
  await expect.poll(shown).toBe("pages");
  // With no label left the joined text is empty, and the hook then keeps the last name. Polling
  // would pass before the observer had run, so a frame is awaited first.
  second.remove();
  await new Promise(requestAnimationFrame);
  expect(shown()).toBe("pages");
  await rerender(<Named aria-label="Own" aria-labelledby="first" />);
  expect(shown()).toBe("Own");
});

test("ignores its own text in an element that contains it", async () => {
  const { container } = await render(
    <div id="around">
      Before <Named aria-labelledby="around" />
    </div>,
  );
  // The output lies inside its own label. If its text weren't left out, each name would feed the
  // next: "Before", then "Before Before".
  await expect.poll(() => container.querySelector("output")?.textContent).toBe("Before");
});
