/*
 * Renders the examples of one gallery page, as the address asks for them. The settings are read
 * once at the start and decide which module is loaded, which of its exports are shown, and in
 * which themes and direction. Nothing here changes them later: the surrounding frame loads this
 * page again with another address.
 */
import { type ComponentType, StrictMode } from "react";
import { I18nProvider } from "react-aria/I18nProvider";
import { createRoot } from "react-dom/client";
import { Box } from "../src/primitives/box.tsx";
import type { ReducedMotion } from "../src/theme/theme-context.ts";
import { ThemeProvider } from "../src/theme/theme-provider.tsx";
import { GALLERY_PAGES } from "./pages.ts";
import { chosenThemes, readSettings, type Settings } from "./settings.ts";

/**
 * React Aria takes its direction from the locale, so each direction needs a language that is
 * written that way.
 */
const LOCALES: Record<string, string> = { ltr: "en-US", rtl: "ar-EG" };

/**
 * An export of a gallery module: its name becomes the heading, its value is rendered.
 */
type Example = readonly [name: string, Component: ComponentType];

interface StageProps {
  readonly settings: Settings;
  readonly examples: readonly Example[];
}

/** The examples of one page, in every chosen theme, and nothing else. */
function Stage({ settings, examples }: StageProps) {
  // Each chosen theme gets its own provider and its own copy of the examples, so "all" with three
  // examples renders three for every theme.
  return (
    <I18nProvider locale={LOCALES[settings.dir] ?? "en-US"}>
      <main>
        {chosenThemes(settings.theme).map((theme) => (
          <ThemeProvider
            key={theme.name}
            theme={theme}
            reducedMotion={settings.motion as ReducedMotion}
          >
            <Box
              className="stage"
              backgroundColor="background.primary.subtle"
              color="text.primary"
              typography="body.md.regular"
            >
              <Box elementType="h1" margin="none" color="text.helper" typography="label.sm.medium">
                {settings.page}, {theme.name}
              </Box>
              {examples.map(([name, Component]) => (
                <section key={name} data-example={name}>
                  <Box
                    elementType="h2"
                    marginTop="2xl"
                    marginBottom="md"
                    typography="heading.h6.medium"
                  >
                    {asWords(name)}
                  </Box>
                  <Component />
                </section>
              ))}
            </Box>
          </ThemeProvider>
        ))}
      </main>
    </I18nProvider>
  );
}

/** `LongLabels` as people write it: "Long labels". */
function asWords(name: string): string {
  // A capital is split off only after a small letter or a digit. `VirtualizedSections` becomes
  // "Virtualized sections", while the first letter and a run such as `URL` stay as they are.
  return name.replace(/(?<=[a-z\d])[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);
}

const settings = readSettings(location.search);
/**
 * Loads just the module of the chosen page. An unknown name gives undefined, and the stage then
 * shows its title without examples.
 */
const page = await GALLERY_PAGES.get(settings.page)?.();
/**
 * Every export counts as an example, so a gallery module must export nothing but components that
 * need no props.
 */
const examples = Object.entries(page ?? {}).filter(
  ([name]) => !settings.example || name === settings.example,
);
// The locale above reaches only React's tree. This turns the document itself, including what is
// rendered straight into the body.
document.documentElement.dir = settings.dir;
document.title = `${settings.page} – Plinth gallery`;
createRoot(document.getElementById("root") as HTMLElement).render(
  <StrictMode>
    <Stage settings={settings} examples={examples} />
  </StrictMode>,
);
