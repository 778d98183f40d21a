import { type ComponentType, StrictMode } from "react";
import { I18nProvider } from "react-aria/I18nProvider";
import { createRoot } from "react-dom/client";
import { Box } from "../src/primitives/box.tsx";
import type { ReducedMotion } from "../src/theme-context.ts";
import { ThemeProvider } from "../src/theme-provider.tsx";
import { GALLERY_PAGES } from "./pages.ts";
import { chosenThemes, readSettings, type Settings } from "./settings.ts";

const LOCALES: Record<string, string> = { ltr: "en-US", rtl: "ar-EG" };

type Example = readonly [name: string, Component: ComponentType];

/** The examples of one page, in every chosen theme, and nothing else. */
function Stage({ settings, examples }: { settings: Settings; examples: readonly Example[] }) {
  return (
    <I18nProvider locale={LOCALES[settings.dir] ?? "en-US"}>
      {chosenThemes(settings.theme).map((theme) => (
        <ThemeProvider
          key={theme.name}
          theme={theme}
          reducedMotion={settings.motion as ReducedMotion}
        >
          <Box
            elementType="section"
            aria-label={theme.name}
            className="stage"
            backgroundColor="background.primary.subtle"
            color="text.primary"
            typography="body.md.regular"
          >
            {examples.map(([name, Component]) => (
              <Box key={name} elementType="section" aria-labelledby={`${theme.name}-${name}`}>
                <Box
                  elementType="h2"
                  id={`${theme.name}-${name}`}
                  marginY="md"
                  color="text.helper"
                  typography="label.sm.medium"
                >
                  {spaced(name)}
                </Box>
                <Component />
              </Box>
            ))}
          </Box>
        </ThemeProvider>
      ))}
    </I18nProvider>
  );
}

/** `LongLabels` as people write it: "Long labels". */
function spaced(name: string): string {
  const words = name.replace(/(?<=[a-z\d])[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);
  return words;
}

const settings = readSettings(location.search);
const page = await GALLERY_PAGES.get(settings.page)?.();
const examples = Object.entries(page ?? {}).filter(
  ([name]) => !settings.example || name === settings.example,
);
document.documentElement.dir = settings.dir;
document.title = `${settings.page} – Plinth gallery`;
createRoot(document.getElementById("root") as HTMLElement).render(
  <StrictMode>
    <Stage settings={settings} examples={examples} />
  </StrictMode>,
);
