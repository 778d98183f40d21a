import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { renderScreen } from "../testing/render-screen.tsx";
import { DrawnMarkdown } from "./drawn-markdown.tsx";

const options = {
  components: {
    em() {
      throw new Error("can't be drawn");
    },
  },
};

test("a text whose drawing fails is shown as its source, until it changes", async () => {
  const { rerender } = await renderScreen(<DrawnMarkdown text="# One *two*" options={options} />);
  await expect.element(page.getByText("# One *two*")).toBeVisible();
  await rerender(<DrawnMarkdown text="# One two" options={options} />);
  await expect.element(page.getByRole("heading", { name: "One two" })).toBeVisible();
});
