/*
 * Runs the whole settings screen in a real browser against a scripted desktop, which stands in for
 * the main process. A test opens one section with the replies it needs, acts by mouse or keyboard,
 * then checks what is visible and which calls the desktop received. Replies that must stay open
 * are promises the test settles itself, and news from the main process comes through
 * `desktop.emit`.
 */
import type { TavriAuthStatus, VudApiKeyStatus } from "@kyr/desktop-protocol/records.ts";
import type { AppInfo, PrivacyPreferences } from "@kyr/desktop-protocol/results.ts";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { PRIVACY_POLICY_URL } from "../lib/website.ts";
import { accessibilityViolations, renderScreen } from "../testing/render-screen.tsx";
import { type DesktopScript, scriptedDesktop } from "../testing/scripted-desktop.ts";
import type { SettingsSectionId } from "./sections.ts";
import { Settings, type SettingsProps } from "./settings.tsx";

/**
 * Exact names matter: "About" must not also match the "← About" button of the acknowledgements.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
/**
 * Waits until the text appears. It takes the first match, since a text may occur more than once on
 * the screen.
 */
const shows = (text: string) =>
  expect.element(page.getByText(text, { exact: false }).first()).toBeVisible();
/**
 * Returns a function, so the rejected promise exists only once the call is made. One created up
 * front could be reported as unhandled.
 */
const fail = (message: string) => () => Promise.reject(new Error(message));

/**
 * Renders the settings on a section and returns the desktop, so that a test can change replies,
 * emit events and read the calls later.
 */
async function open(
  section: SettingsSectionId,
  script?: DesktopScript,
  props?: Partial<SettingsProps>,
) {
  const desktop = scriptedDesktop(script);
  // Wide enough for the navigation to sit beside the pane. Set on each opening, because one test
  // shrinks the window.
  await page.viewport(1100, 1200);
  await renderScreen(
    <Settings authStatus={null} onSignOut={() => {}} initialSection={section} {...props} />,
    desktop,
  );
  return desktop;
}

describe("MCP servers", () => {
  const notes = { name: "notes", url: "https://notes.example/", public: true, signedIn: false };
  const mail = { name: "mail", url: "https://mail.example/", public: false, signedIn: true };
  const getMcpServers = () => ({ servers: [notes, mail] });

  test("a cancelled connect keeps the address, and one that succeeds empties it", async () => {
    // Stays open until the test rejects it, which leaves time to look at the pane while the
    // connect runs.
    const connecting = Promise.withResolvers<never>();
    const desktop = await open("mcp-servers", {
      getMcpServers,
      connectMcpServer: () => connecting.promise,
      signOutMcpServer: fail("Nobody needs to know."),
    });
    const field = page.getByLabelText("Server URL");
    // The spaces must be gone from the address that is sent. The host gives the name "notes",
    // which is taken, so the new server is called "notes-2".
    await field.fill(" https://mcp.notes.example/mcp ");
    await userEvent.keyboard("{Enter}");
    await shows("Connecting to notes-2…");
    await expect.element(button("Remove mail")).toBeDisabled();
    await button("Cancel").click();
    // Cancel works by signing out the server that is being connected. That call fails here, yet
    // the status below shows the message of the connect.
    expect(desktop.signOutMcpServer).toHaveBeenCalledWith("notes-2");
    // Set before the rejection, because the pane reads the list again after a failed connect. That
    // "mail" disappears proves the new read.
    desktop.getMcpServers.mockResolvedValue({ servers: [notes] });
    connecting.reject(new Error("The connect was cancelled."));
    await expect.element(page.getByRole("status")).toHaveTextContent("The connect was cancelled.");
    await expect.element(button("Remove mail")).not.toBeInTheDocument();
    await expect.element(field).toHaveFocus();

    // The field still holds the address, so pressing Connect is enough for a second try.
    desktop.connectMcpServer.mockResolvedValue({ servers: [] });
    await button("Connect").click();
    await expect.element(field).toHaveValue("");
    expect(desktop.connectMcpServer).toHaveBeenLastCalledWith(
      "notes-2",
      "https://mcp.notes.example/mcp",
    );
  });

  test("removing asks first, by the keyboard too, and keeps the other servers, new ones included", async () => {
    const desktop = await open("mcp-servers", { getMcpServers });
    // A server that is added elsewhere while the pane is open. The pane's own list doesn't have it
    // yet.
    const late = { name: "late", url: "https://late.example/", public: false, signedIn: true };
    await button("Remove mail").click();
    // The question puts the focus on the harmless answer, so a second Enter by habit keeps the
    // server.
    await expect.element(button("Keep mail")).toHaveFocus();
    await userEvent.keyboard("{Enter}");
    await expect.element(button("Remove mail")).toHaveFocus();
    // `setMcpServers` takes the whole set of servers. A removal built from the list on screen
    // would drop "late" as well, so the pane has to read again before it writes.
    desktop.getMcpServers.mockResolvedValue({ servers: [notes, mail, late] });
    // The first Enter asks again, with the focus on Keep. Shift+Tab steps back to "Yes, remove",
    // and the last Enter confirms.
    await userEvent.keyboard("{Enter}{Shift>}{Tab}{/Shift}{Enter}");
    await expect
      .poll(() => desktop.setMcpServers.mock.calls)
      .toEqual([[{ notes: { url: notes.url, public: true }, late: { url: late.url } }]]);
  });

  // Cancel signs the server out, as the first test shows, and "mail" already has a working sign-in
  // that this would end.
  test("a sign-in that replaces a good one can't be cancelled", async () => {
    await open("mcp-servers", { getMcpServers });
    await button("Sign in to mail").click();
    await shows("Connecting to mail…");
    expect(button("Cancel").query()).toBeNull();
  });

  // The first read fails, so only the event can lead to the second one that shows the server.
  test("a skipped server makes the pane read again", async () => {
    const desktop = await open("mcp-servers", { getMcpServers: fail("The file is damaged.") });
    await shows("The file is damaged.");
    expect(await accessibilityViolations()).toEqual([]);
    desktop.getMcpServers.mockResolvedValue({ servers: [{ ...notes, public: false }] });
    desktop.emit({ type: "mcp-servers-skipped", reason: "sign-in", serverNames: ["notes"] });
    await shows("Not signed in");
  });
});

test("a narrow window has the sections in a bar above the pane, which takes the whole width", async () => {
  await open("mcp-servers");
  // Shrinks the window after the render, so the layout has to follow a change of size too.
  await page.viewport(250, 270);
  await button("Privacy").click();
  const pane = page.getByRole("heading", { name: "Privacy" }).element().getBoundingClientRect();
  // Beside the navigation, which is 224 pixels wide there, a heading in a window of 250 could not
  // reach 200. Ending above 135, half the height, shows that the bar leaves room for the pane.
  expect(pane.width).toBeGreaterThan(200);
  expect(pane.bottom).toBeLessThan(270 / 2);
});

test("a privacy switch moves only with the reply, and keeps the focus", async () => {
  const stored = { shareChats: true, sendErrorReports: true, noticeSeen: true };
  // Read and change are held open separately, so each state between request and reply can be
  // checked.
  const read = Promise.withResolvers<PrivacyPreferences>();
  const change = Promise.withResolvers<PrivacyPreferences>();
  const desktop = await open("privacy", {
    getPrivacyPreferences: () => read.promise,
    setPrivacyPreferences: () => change.promise,
    openExternalLink: fail("No browser."),
  });
  const chats = page.getByRole("switch", { name: "Share chats" });
  // Without a stored value there is nothing to flip, so the switch waits for the read.
  await expect.element(chats).toBeDisabled();
  read.resolve(stored);
  await expect.element(chats).toBeChecked();
  chats.element().focus();
  await userEvent.keyboard(" ");
  // One pending change locks the other switch as well.
  await expect.element(page.getByRole("switch", { name: "Send error reports" })).toBeDisabled();
  // The switch still shows the stored value, as the change has no reply yet.
  await expect.element(chats).toBeChecked();
  // The patch holds only the flipped field. `sendErrorReports` and `noticeSeen` are not sent back.
  expect(desktop.setPrivacyPreferences.mock.calls).toEqual([[{ shareChats: false }]]);
  change.resolve({ ...stored, shareChats: false });
  await expect.element(chats).not.toBeChecked();
  // The switch was pending in between, and a keyboard user must not lose their place through that.
  await expect.element(chats).toHaveFocus();

  await page.getByRole("link").click();
  await shows("No browser.");
  expect(desktop.openExternalLink).toHaveBeenCalledWith(PRIVACY_POLICY_URL);
});

describe("model providers", () => {
  // Finds a provider's box by the label of its section. The name may be just a part of the title.
  const box = (name: string) => page.getByRole("region", { name, exact: false });

  // Each row has the key's status, a part of the text it leads to, and whether the field is
  // locked. Only a key from the environment locks it.
  test.each<[VudApiKeyStatus, string, boolean]>([
    [{ source: "unset", storedPresent: true }, "could not be read", false],
    [{ source: "environment", storedPresent: false }, "over anything saved here.", true],
    [{ source: "environment", storedPresent: true }, "A key is also saved here", true],
  ])("the judge's key with the status %j", async (status, text, isLocked) => {
    await open("api-key", { getVudApiKeyStatus: () => status });
    await shows(text);
    expect(box("Vud").getByLabelText(/key$/).element().matches(":disabled")).toBe(isLocked);
    // `Number` turns the flag into a count: one Clear button with a stored key, none without. The
    // last row shows that a stored key can be cleared even while the environment overrides it.
    expect(button("Clear").elements()).toHaveLength(Number(status.storedPresent));
  });

  test("Enter saves only the judge's key, and a refused key stays typed", async () => {
    const desktop = await open("api-key", {
      getVudApiKeyStatus: () => ({ source: "unset", storedPresent: false }),
      setVudApiKey: fail("The disk is full."),
    });
    // Vud comes last on purpose. Once its error is visible, a save wrongly started by Enter in the
    // Anthropic box would already be among the calls.
    for (const name of ["Anthropic", "Vud"]) {
      await box(name).getByLabelText(/key$/).fill("secret");
      await userEvent.keyboard("{Enter}");
    }
    await expect.element(box("Vud").getByText("The disk is full.")).toBeVisible();
    await expect.element(box("Vud").getByLabelText(/key$/)).toHaveValue("secret");
    expect(desktop.setApiKey).not.toHaveBeenCalled();
  });

  test("the ChatGPT box follows a sign-in that is finished in the browser", async () => {
    const signedIn = {
      providers: [{ provider: "openai-codex" as const, configured: true }],
      model: "m",
    };
    // Settles only near the end, so the signed-in text before that can come only from the event.
    const login = Promise.withResolvers<typeof signedIn>();
    const desktop = await open("api-key", { startCodexLogin: () => login.promise });
    // The second click of the pair must not start another sign-in.
    await button("Sign in with ChatGPT").dblClick();
    expect(desktop.startCodexLogin).toHaveBeenCalledOnce();
    // The first sign-in is still pending here, and a restart is allowed all the same.
    await button("Restart sign-in").click();
    expect(desktop.startCodexLogin).toHaveBeenCalledTimes(2);
    desktop.emit({ type: "model-auth-changed", status: signedIn });
    await shows("Signed in with ChatGPT.");
    login.resolve(signedIn);
    await button("Sign out").click();
    expect(desktop.signOutCodex).toHaveBeenCalledOnce();
  });
});

test("only macOS offers its certificate service as an exception in the sandbox", async () => {
  const platform = vi.spyOn(navigator, "platform", "get").mockReturnValue("Linux x86_64");
  onTestFinished(() => platform.mockRestore());
  const getSandboxPreferences = () => ({ certificateService: false });
  await open("sandbox", { getSandboxPreferences });
  await shows("Sandboxed tasks run no commands.");
  expect(page.getByRole("switch").query()).toBeNull();

  // The platform is read when the section renders, so the test leaves the pane and returns to it.
  platform.mockReturnValue("MacIntel");
  await button("About").click();
  await button("Sandbox").click();
  const allow = page.getByRole("switch", { name: "Allow the macOS certificate service" });
  await expect.element(allow).toBeEnabled();
});

describe("About", () => {
  // Holds just a few of the fields, hence the cast.
  const getAppInfo = () => ({ name: "Tessary", version: "1.0.0", platform: "linux" }) as AppInfo;

  test("five presses in one visit reveal the Advanced group, which then stays", async () => {
    await open("about", { getAppInfo });
    const revisit = async () => {
      await button("Sandbox").click();
      await button("About").click();
    };
    // Four presses, a new visit and four more make eight, but no visit has five. The single press
    // after that is the fifth of the second visit and reveals the group.
    await button(/^Version/).click({ clickCount: 4 });
    await revisit();
    await button(/^Version/).click({ clickCount: 4 });
    expect(button("Model providers").query()).toBeNull();
    await button(/^Version/).click();
    // Leaving unmounts About and loses its count of presses, but the settings themselves remember
    // the reveal.
    await revisit();
    await expect.element(button("Model providers")).toBeVisible();
  });

  test("an update is found, downloaded and installed", async () => {
    const onRestartToUpdate = vi.fn();
    // Reading the update status fails from the start, and the button must work regardless.
    const script = {
      getAppInfo,
      getUpdateStatus: fail("Unknown."),
      checkForUpdates: fail("Offline."),
    };
    const desktop = await open("about", script, { onRestartToUpdate });
    await button("Check for Updates").click();
    await shows("Unable to check for updates. Try again later.");
    desktop.checkForUpdates.mockResolvedValue({ status: "available", version: "1.1.0" });
    await button("Check for Updates").click();
    await shows("Version 1.1.0 found — downloading in the background.");
    // The download runs in the main process, so its end is known only through this event.
    desktop.emit({ type: "update-downloaded", version: "1.1.0" });
    await button("Restart now").click();
    expect(onRestartToUpdate).toHaveBeenCalledOnce();
  });

  test("a reset that fails says why", async () => {
    await open("about", { getAppInfo, resetApplicationData: fail("The folder is locked.") });
    await button("Reset…").click();
    await shows("The folder is locked.");
  });

  test("the credits are fetched when they are first opened, and never again", async () => {
    // Two versions of one package, which must both be listed although their names are equal.
    const notices = ["1.0.0", "2.0.0"].map((version) => ({
      name: "kit",
      version,
      license: "MIT",
      text: "Free",
    }));
    // Serves only the list of notices. The credits it points to answer with 404.
    const fetchFile = vi
      .spyOn(window, "fetch")
      .mockImplementation(async (url) =>
        url === "./acknowledgements.json"
          ? Response.json({ chromium: "credits.json", notices })
          : new Response(null, { status: 404 }),
      );
    onTestFinished(() => fetchFile.mockRestore());
    await open("acknowledgements", { getAppInfo });
    await shows("2.0.0 · MIT");
    await expect.element(button("About")).toHaveAttribute("aria-current", "page");
    // The credits are a file of their own and must not load before they are opened.
    expect(fetchFile).not.toHaveBeenCalledWith("./credits.json");

    const summary = page.getByText(/the browser engine/);
    await summary.click();
    await shows("The acknowledgements are missing from this build (credits.json: HTTP 404).");
    // Forgets the calls so far but keeps the fake replies. Closing and opening again must not
    // fetch, even after the failure above.
    fetchFile.mockClear();
    await summary.click();
    await summary.click();
    await button("← About").click();
    // Going back unmounted the credits, so the focus has to be placed anew: on the button that led
    // there.
    await expect.element(button("Acknowledgements")).toHaveFocus();
    expect(fetchFile).not.toHaveBeenCalled();
  });
});

describe("the account", () => {
  // One product is used up, and the other has no numbers, so it has no allowance to show.
  const products = [
    { product: "processor", used: 50, total: 50, unit: "credits" },
    { product: "accessibility" },
  ] as const;
  const withAccount = (account: TavriAuthStatus["account"]) => ({
    authStatus: { signedIn: true, required: true, account },
  });

  test("lists each product when no allowance is shared", async () => {
    const desktop = await open("account", {}, withAccount({ products: [...products] }));
    await shows("All 50 credits used");
    await shows("More use needs pay-as-you-go funds.");
    await button("Plans").click();
    expect(desktop.openExternalLink.mock.lastCall?.[0]).toMatch(/\/processor-api\/pricing$/);
  });

  test("shows only the shared allowance when there is one, and an overdrawn wallet as it is", async () => {
    // 12.50 used of 10 leaves -2.50, which must not be rounded up to zero.
    const shared = { wallet: { used: 12.5, total: 10 } };
    await open("account", {}, withAccount({ products: [...products], shared }));
    await shows("-$2.50 available");
    await shows("All products");
    // With a shared allowance the separate products give way, along with the offer to change a
    // plan.
    expect(document.body.textContent).not.toMatch(/Processor|Change plan/);
  });
});
