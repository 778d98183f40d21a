import type { Theme } from "@kyr/tokens/theme-schema.ts";
import { themes } from "@kyr/tokens/themes.ts";

const ALL_THEMES: readonly Theme[] = Object.values(themes).flatMap((family) =>
  Object.values(family),
);

/** What the gallery can be set to. Each setting is a URL parameter of the same name. */
export const CHOICES = {
  theme: [...ALL_THEMES.map((theme) => theme.name ?? ""), "all"],
  dir: ["ltr", "rtl"],
  motion: ["user", "always", "never"],
  zoom: ["100", "200", "400"],
} as const;

export type Setting = keyof typeof CHOICES;
export type Settings = { readonly [S in Setting]: string } & {
  /** The gallery page to show, by its file's name. */
  readonly page: string;
  /** One example of the page; all of them when empty. */
  readonly example: string;
};

/** Settings as the address has them. What it leaves out or gets wrong is the first choice. */
export function readSettings(search: string): Settings {
  const given = new URLSearchParams(search);
  const chosen = Object.entries(CHOICES).map(([setting, choices]) => {
    const value = given.get(setting) ?? "";
    return [setting, choices.includes(value as never) ? value : choices[0]];
  });
  return {
    ...Object.fromEntries(chosen),
    page: given.get("page") ?? "",
    example: given.get("example") ?? "",
  };
}

export function writeSettings(settings: Settings): string {
  return `?${new URLSearchParams({ ...settings })}`;
}

/** The themes that a choice stands for. */
export function chosenThemes(choice: string): readonly Theme[] {
  return choice === "all" ? ALL_THEMES : ALL_THEMES.filter((theme) => theme.name === choice);
}
