import { afterAll } from "vitest";

// The last file's page stays open until the whole run ends. A spinner on it would keep the browser
// drawing, and take a core from the tests that follow.
afterAll(() => {
  document.documentElement.style.display = "none";
});
