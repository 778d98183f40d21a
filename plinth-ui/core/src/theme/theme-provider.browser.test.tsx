/*
 * Checks in a real browser that the provider turns its props, the system's preferences and the
 * text direction into attributes and CSS variables on its root element, and that the device class
 * follows the window. System settings are emulated through the browser's DevTools protocol. That
 * emulation and the window size outlive a single test, so each has to be put back: the first after
 * every test, the second at the end of the test that changes it.
 */
import { themes } from "@kyr/tokens/themes.ts";
import { useContext } from "react";
import { I18nProvider } from "react-aria/I18nProvider";
import { afterEach, expect, test, vi } from "vitest";
import { cdp, page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { BreakpointsProvider } from "./breakpoints-provider.tsx";
import { defaultThemes, ThemeContext } from "./theme-context.ts";
import { ThemeProvider, type ThemeProviderProps } from "./theme-provider.tsx";
import { useDevice } from "./use-device.ts";

/** What the person's operating system is set to. */
function setSystem(preferences: Record<string, string>) {
  // The keys leave out the common prefix: `{ contrast: "more" }` is sent as `prefers-contrast`
  // with the value "more".
  const features = Object.entries(preferences).map(([name, value]) => ({
    name: `prefers-${name}`,
    value,
  }));
  return cdp().send("Emulation.setEmulatedMedia", { features });
}

// An empty list of features ends the emulation, so that no preference leaks into the next test.
afterEach(() => setSystem({}));

/**
 * The root is found by its class and stays the same element when the test renders again with the
 * returned `rerender`.
 */
async function renderProvider(props: ThemeProviderProps = {}) {
  const screen = await render(<ThemeProvider {...props} />);
  const root = screen.container.querySelector<HTMLElement>(".PlinthUI-ThemeProvider");
  if (!root) throw new Error("The provider has no root element.");
  return { root, ...screen };
}

function DarkButton({ onRender }: { onRender: () => void }) {
  const { setTheme } = useContext(ThemeContext);
  onRender();
  return <button type="button" onClick={() => setTheme("dark")} />;
}

function Device() {
  return useDevice();
}

test("follows the system's colour scheme while the page is open", async () => {
  await setSystem({ "color-scheme": "dark" });
  const { root } = await renderProvider();
  expect(root.dataset.theme).toBe(defaultThemes.DARK.name);
  // Changed while the provider is mounted, so the new value can only arrive through the media
  // query's change event; hence the poll.
  await setSystem({ "color-scheme": "light" });
  await expect.poll(() => root.dataset.theme).toBe(defaultThemes.LIGHT.name);
});

test("writes every token of a theme, and the caller's style wins", async () => {
  // The same theme without its name, used below to show that `data-theme` is left out when there
  // is none.
  const { name, ...nameless } = themes.tamsel.light;
  const style = { "--plu-spacing-md": "9px" } as React.CSSProperties;
  const { root, rerender } = await renderProvider({ theme: themes.tamsel.light, style });
  expect(root.dataset.theme).toBe(name);
  const properties = Array.from(root.style).filter((property) => property.startsWith("--plu-"));
  // Distinct property names are counted, so an override under a token's name doesn't raise the
  // number. The provider's own `--plinth-` variables are filtered out by the prefix.
  expect(properties).toHaveLength(174);
  expect(root.style.getPropertyValue("--plu-rounded-xs")).toBe("0");
  expect(root.style.getPropertyValue("--plu-spacing-md")).toBe("9px");
  // The root makes no box of its own, so it doesn't disturb the layout around it.
  expect(getComputedStyle(root).display).toBe("contents");
  await rerender(<ThemeProvider theme={nameless} />);
  expect(root).not.toHaveAttribute("data-theme");
});

// The rows for "always" and "never" set the system to the opposite, so their result can only come
// from the setting.
test.each([
  ["user", "reduce", "true"],
  ["user", "no-preference", "false"],
  ["always", "no-preference", "true"],
  ["never", "reduce", "false"],
] as const)(
  "motion set to %s under a system that says %s: reduced is %s",
  async (setting, system, reduced) => {
    await setSystem({ "reduced-motion": system });
    const { root } = await renderProvider({ reducedMotion: setting });
    expect(root.dataset.reducedMotion).toBe(reduced);
  },
);

test("reports the preferences for contrast and transparency", async () => {
  await setSystem({ contrast: "more", "reduced-transparency": "reduce" });
  const { root } = await renderProvider();
  expect(root.dataset).toMatchObject({ highContrast: "true", transparency: "true" });
});

test("text direction and touch targets reach the styles", async () => {
  const { container } = await render(
    <I18nProvider locale="he-IL">
      <ThemeProvider minTouchTargetSize={44} data-block-id="b1" UNSAFE_domProps={{ id: "root" }}>
        <p
          style={{
            width: "var(--plinth-min-touch-target)",
            rotate: "calc(var(--plinth-direction) * 1deg)",
          }}
        />
      </ThemeProvider>
    </I18nProvider>,
  );
  const root = container.querySelector("#root");
  expect(root).toHaveAttribute("dir", "rtl");
  expect(root).toHaveAttribute("data-block-id", "b1");
  // The paragraph turns the variables into values that can be measured: 44 becomes a width of
  // 44px, and Hebrew runs right to left, so the factor -1 times 1deg gives -1deg.
  const { width, rotate } = getComputedStyle(container.querySelector("p") as Element);
  expect([width, rotate]).toEqual(["44px", "-1deg"]);
});

test("a request for another theme reaches both callbacks, and the old one warns once", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const calls: string[] = [];
  const onRender = vi.fn();
  // Made once and reused, so React skips the button when the provider renders again, unless the
  // context value changes.
  const button = <DarkButton onRender={onRender} />;
  // Each call creates new callbacks, yet the count below must stay the same: the context value may
  // not depend on their identity.
  const provider = () => (
    <ThemeProvider
      theme="light"
      setTheme={(theme) => calls.push(`set ${theme}`)}
      onThemeChange={(theme) => calls.push(`changed ${theme}`)}
    >
      {button}
    </ThemeProvider>
  );
  const { getByRole, rerender } = await render(provider());
  const renders = onRender.mock.calls.length;
  await rerender(provider());
  expect(onRender).toHaveBeenCalledTimes(renders);
  await getByRole("button").click();
  expect(calls).toEqual(["set dark", "changed dark"]);
  // Compares the whole list of calls, so a second warning, from the second render or the press,
  // would fail here.
  expect(warn.mock.calls).toEqual([[expect.stringContaining("`setTheme` prop is deprecated")]]);
  warn.mockRestore();
});

test("the device class follows the width of the window", async () => {
  const { container } = await render(
    <>
      <Device />
      <BreakpointsProvider breakpoints={{ mobile: 0, tablet: 0, desktop: 0 }}>
        {" "}
        <Device />
      </BreakpointsProvider>
    </>,
  );
  // The widths lie on both sides of each default limit, 768 and 1280. The second `Device` has all
  // its limits at 0, so it says "desktop" at every width.
  for (const [width, device] of [
    [767, "mobile"],
    [768, "tablet"],
    [1279, "tablet"],
    [1280, "desktop"],
  ] as const) {
    await page.viewport(width, 600);
    await expect.poll(() => container.textContent).toBe(`${device} desktop`);
  }
  // `afterEach` resets only the emulated preferences, so the window gets its size back here.
  await page.viewport(414, 896);
});
