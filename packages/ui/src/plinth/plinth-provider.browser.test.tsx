import { expect, test, vi } from "vitest";
import { renderScreen } from "../testing/render-screen.tsx";

test("on a Hebrew system the app still runs from left to right", async () => {
  const screen = await renderScreen(<p>2020 – 2024</p>);
  vi.spyOn(navigator, "language", "get").mockReturnValue("he-IL");
  dispatchEvent(new Event("languagechange"));
  // The design system would follow the system's language in its next frames.
  await new Promise((resolve) => setTimeout(resolve, 100));
  const text = screen.getByText("2020 – 2024").element();
  expect(getComputedStyle(text).direction).toBe("ltr");
});
