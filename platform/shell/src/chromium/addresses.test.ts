import { expect, test } from "vitest";
import { createAddressMap, siteOf } from "./addresses.ts";

const map = createAddressMap(() => ["kyr-app", "kyr-canvas"]);

test.each([
  [
    "kyr-app://com.example.desk/index.html?a=b#c",
    "http://com.example.desk.kyr-app.localhost/index.html?a=b#c",
  ],
  ["kyr-canvas://0a1b/", "http://0a1b.kyr-canvas.localhost/"],
  ["https://cdn.example/x", "https://cdn.example/x"],
  ["http://localhost:5173/", "http://localhost:5173/"],
  ["http://a.other.localhost/x", "http://a.other.localhost/x"],
  ["about:blank", "about:blank"],
])("%s is loaded as %s, and read back", (app, browser) => {
  expect(map.toBrowser(app)).toBe(browser);
  expect(map.toApp(browser)).toBe(app);
});

test("an origin gets the slash that makes it an address, and loses none on the way back", () => {
  expect(map.toBrowser("kyr-app://desk")).toBe("http://desk.kyr-app.localhost/");
  expect(map.toBrowser("kyr-app://desk?x")).toBe("http://desk.kyr-app.localhost/?x");
  expect(map.toApp("http://desk.kyr-app.localhost")).toBe("kyr-app://desk");
});

test("a page with its own process has an address apart, and the app doesn't see it", () => {
  const url = map.toBrowser("kyr-app://desk/a", siteOf(7));
  expect(url).toBe("http://desk.kyr-app.site7.localhost/a");
  expect(map.toApp(url)).toBe("kyr-app://desk/a");
});

test.each([
  ["frame-src kyr-canvas: https://a.b", "frame-src http://*.kyr-canvas.localhost https://a.b"],
  [
    "default-src 'none'; img-src data:",
    "default-src 'none'; img-src data:; connect-src http://*.localhost/.kyr-shell/",
  ],
  [
    "connect-src 'self' blob:; default-src kyr-app:;",
    "default-src http://*.kyr-app.localhost; connect-src 'self' blob: http://*.localhost/.kyr-shell/",
  ],
])("the policy %s becomes %s", (policy, expected) => {
  expect(map.policyToBrowser(policy)).toBe(expected);
});
