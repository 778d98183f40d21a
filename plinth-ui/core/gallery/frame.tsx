/*
 * Draws the gallery's outer page: a list of components, a select for each setting, and an iframe
 * with the examples. One settings object drives it all. A click or a new choice goes through
 * `change`, which writes the settings to the address and to the state; the iframe's `src` is
 * derived from them, so it then loads the stage anew.
 */
import { StrictMode, useState } from "react";
import { createRoot } from "react-dom/client";
import { GALLERY_PAGES } from "./pages.ts";
import { CHOICES, readSettings, type Setting, type Settings, writeSettings } from "./settings.ts";

/**
 * Typed by `Setting`, so a setting added to `CHOICES` doesn't compile until it has a label here.
 */
const LABELS: Record<Setting, string> = {
  theme: "Theme",
  dir: "Direction",
  motion: "Reduce motion",
  zoom: "Zoom, %",
};

/** The list of components and the switches, around the stage that shows the chosen page. */
function Frame() {
  const [settings, setSettings] = useState(() => {
    const given = readSettings(location.search);
    // An address without a page opens the first in the sorted list. With no pages at all the name
    // stays empty.
    return { ...given, page: given.page || ([...GALLERY_PAGES.keys()][0] ?? "") };
  });
  const change = (changed: Partial<Settings>) => {
    const next = { ...settings, ...changed };
    // Replaces the history entry instead of adding one: a reload keeps the settings, and Back
    // leaves the gallery rather than undoing each choice.
    history.replaceState(null, "", writeSettings(next));
    setSettings(next);
  };
  return (
    <div className="frame">
      <nav aria-label="Components">
        {[...GALLERY_PAGES.keys()].map((page) => (
          <button
            key={page}
            type="button"
            aria-current={page === settings.page ? "page" : undefined}
            onClick={() => change({ page, example: "" })}
          >
            {page}
          </button>
        ))}
      </nav>
      <header>
        {(Object.keys(CHOICES) as Setting[]).map((setting) => (
          <label key={setting}>
            {LABELS[setting]}
            <select
              value={settings[setting]}
              onChange={(event) => change({ [setting]: event.target.value })}
            >
              {CHOICES[setting].map((choice) => (
                <option key={choice}>{choice}</option>
              ))}
            </select>
          </label>
        ))}
      </header>
      <main>
        {/* Zooming the frame's element is for the page in it what the browser's own zoom is. */}
        <iframe
          title={settings.page}
          src={`stage.html${writeSettings(settings)}`}
          style={{ zoom: `${settings.zoom}%` }}
        />
      </main>
    </div>
  );
}

createRoot(document.getElementById("root") as HTMLElement).render(
  <StrictMode>
    <Frame />
  </StrictMode>,
);
