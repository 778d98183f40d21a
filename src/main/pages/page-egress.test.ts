/*
 * Checks the address rules on plain strings, and the proxy update on a fake session whose routes a
 * test chooses. The real probe loop runs against that session, so a single probe that is routed
 * directly makes the update fail.
 */
import { expect, test, vi } from "vitest";
import {
  DEAD_PROXY_RESOLVED,
  devRendererBypass,
  isAppUiPage,
  proxyBypassRules,
  tavriBackendBypass,
  updatePageEgressServer,
} from "./page-egress.ts";

const APP = "kyr-app://desktop.example/index.html";

// The viewer parameter alone takes the same address out of the interface, and an empty string
// parses to no URL at all.
test.each([
  [APP, true],
  [`${APP}?overlay=chat`, true],
  [`${APP}?viewer=visible`, false],
  ["kyr-app://desktop.example/other.html", false],
  ["kyr-canvas://desktop.example/index.html", false],
  ["", false],
])("the page at %j belongs to the app's interface: %s", (url, isAppUi) => {
  expect(isAppUiPage(url, APP)).toBe(isAppUi);
});

test("loopback addresses are taken out of the bypass before anything else", () => {
  expect(proxyBypassRules(["localhost:5173"])).toMatch(
    /^<-loopback>;api\.tavri\.example;.*;localhost:5173$/,
  );
});

// URL drops a port that is its scheme's default, so the entry has to add 443 or 80 itself; an IPv6
// host keeps its brackets.
test.each([
  ["https://api.example", "api.example:443"],
  ["http://api.example", "api.example:80"],
  ["http://[::1]:4000", "[::1]:4000"],
])("the cloud server %s is reached at %s", (url, entry) => {
  expect(tavriBackendBypass(url)).toBe(entry);
});

test("a development page needs its port", () => {
  expect(() => devRendererBypass("http://localhost/")).toThrow(
    "page egress: KYR_RENDERER_URL must name a port, got http://localhost/",
  );
});

function sessionThatSends(...direct: string[]) {
  return {
    setProxy: vi.fn(async () => {}),
    closeAllConnections: vi.fn(async () => {}),
    resolveProxy: async (url: string) => (direct.includes(url) ? "DIRECT" : DEAD_PROXY_RESOLVED),
  };
}

test("an address that would go out directly is an error", async () => {
  const session = sessionThatSends("http://localhost:9/");
  await expect(updatePageEgressServer({ session })).rejects.toThrow(
    'page egress: http://localhost:9/ resolves to "DIRECT", not the dead proxy — pages would be on an open network',
  );
  // The probe at localhost:9 now has the cloud server's own host and is skipped, so the same
  // session passes.
  const cloudServerUrl = "http://localhost:9";
  await updatePageEgressServer({ session, cloudServerUrl });
  expect(session.setProxy).toHaveBeenLastCalledWith({
    proxy: "socks5://127.0.0.1:1",
    bypass: expect.stringMatching(/;localhost:9$/),
  });
});
