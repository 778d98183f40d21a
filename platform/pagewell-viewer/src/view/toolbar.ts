import type { InteractionMode, SidebarMode } from "../contract.ts";
import { element, iconButton, toggleButton } from "./element.ts";
import type { IconName } from "./icons.ts";
import type { Pages } from "./pages.ts";
import type { PlaceKeeper } from "./place.ts";
import type { Protection } from "./protection.ts";
import type { SearchBar } from "./search.ts";
import type { ViewStateStore } from "./view-state.ts";
import { FITTED_ZOOMS, type Zoom } from "./zoom.ts";

export interface ToolbarParts {
  pages: Pages;
  place: PlaceKeeper;
  zoom: Zoom;
  search: SearchBar;
  state: ViewStateStore;
  protection: Protection;
}

const TOOLS: [InteractionMode, IconName, label: string][] = [
  ["TEXT_HIGHLIGHTER", "highlight", "Highlight"],
  ["TEXT", "text", "Add text"],
  ["INK", "draw", "Draw"],
];

const OFFERED_SCALES = [0.5, 0.75, 1, 1.25, 1.5, 2, 4];

/** Creates the row of controls above the pages, including the notice for a read-only file. */
export function createToolbar(parts: ToolbarParts): HTMLElement {
  const { search, protection } = parts;
  const notice = element("p", { className: "Ormskel-Notice", role: "status" });
  protection.follow(() => {
    notice.textContent = protection.notice;
    notice.hidden = !protection.notice;
  });
  const controls = element(
    "div",
    { role: "toolbar", ariaLabel: "PDF viewer" },
    sidebarToggle(parts),
    pageControls(parts),
    zoomControls(parts),
    toolButtons(parts),
    toggleButton("search", "Search", () => (search.isOpen ? search.close() : search.open())),
  );
  return element("header", { className: "Ormskel-Toolbar" }, controls, notice);
}

function sidebarToggle({ state }: ToolbarParts): HTMLElement {
  let lastMode: SidebarMode = "THUMBNAILS";
  const button = toggleButton("sidebar", "Pages and outline", () =>
    state.update({ sidebarMode: state.current.sidebarMode ? null : lastMode }),
  );
  state.follow("sidebarMode", (mode) => {
    lastMode = mode ?? lastMode;
    button.ariaExpanded = String(mode !== null);
  });
  return button;
}

function pageControls({ pages, place, state }: ToolbarParts): HTMLElement {
  const goTo = (pageIndex: number) =>
    place.goTo({ pageIndex: Math.max(0, Math.min(pages.viewer.pagesCount - 1, pageIndex)) });
  const previous = iconButton("up", "Previous page", () =>
    goTo(state.current.currentPageIndex - 1),
  );
  const next = iconButton("down", "Next page", () => goTo(state.current.currentPageIndex + 1));
  const field = element("input", { ariaLabel: "Page", inputMode: "numeric" });
  const total = element("span", { className: "Ormskel-Hint" });
  const show = () => {
    const pageIndex = state.current.currentPageIndex;
    field.value = String(pageIndex + 1);
    previous.disabled = pageIndex === 0;
    next.disabled = pageIndex === pages.viewer.pagesCount - 1;
  };
  state.follow("currentPageIndex", show);
  pages.events.on("pagesinit", () => {
    total.textContent = `of ${pages.viewer.pagesCount}`;
    field.style.width = `calc(${Math.max(2, String(pages.viewer.pagesCount).length)}ch + 14px)`;
    show();
  });
  field.onfocus = () => field.select();
  field.onchange = () => {
    const number = Number.parseInt(field.value, 10);
    if (!Number.isNaN(number)) goTo(number - 1);
    show();
  };
  // Leaving the field commits it, and gives the scrolling keys back to the pages.
  field.onkeydown = ({ key }) => {
    if (key === "Enter") pages.scroller.focus();
  };
  return element("div", { className: "Ormskel-Paging" }, previous, next, field, total);
}

function zoomControls({ pages, zoom }: ToolbarParts): HTMLElement {
  const percent = (scale: number) => `${Math.round(scale * 100)}%`;
  const shown = element("option", { value: "", hidden: true }, percent(pages.viewer.currentScale));
  const menu = element(
    "select",
    { ariaLabel: "Zoom", title: "Zoom" },
    shown,
    ...[...FITTED_ZOOMS].map(([value, label]) => element("option", { value }, label)),
    ...OFFERED_SCALES.map((scale) => element("option", { value: String(scale) }, percent(scale))),
  );
  menu.onchange = () => {
    zoom.set(menu.value);
    menu.value = "";
  };
  pages.events.on("scalechanging", ({ scale }: { scale: number }) => {
    shown.textContent = percent(scale);
  });
  return element(
    "div",
    { className: "Ormskel-Zoom" },
    iconButton("minus", "Zoom out", () => zoom.step(-1)),
    menu,
    iconButton("plus", "Zoom in", () => zoom.step(1)),
  );
}

function toolButtons({ pages, state, protection }: ToolbarParts): HTMLElement {
  const buttons = TOOLS.map(([tool, icon, label]) => {
    const button = toggleButton(icon, label, () =>
      state.update({ interactionMode: state.current.interactionMode === tool ? null : tool }),
    );
    state.follow("interactionMode", (current) => (button.ariaPressed = String(current === tool)));
    return button;
  });
  const group = element("div", { className: "Ormskel-Tools" }, ...buttons);
  // In a large file that takes a second, and whoever begins by then loses that if nothing can be saved.
  group.onpointerenter = () => void protection.confirmedAccess();
  let isPageReady = false;
  const update = () => (group.hidden = !isPageReady || protection.access !== "all");
  protection.follow(update);
  // A page takes no text or stroke before it is drawn, which lasts seconds for a map. A broken one never does.
  const onReady = () => {
    isPageReady = true;
    update();
  };
  pages.events.on("annotationeditorlayerrendered", onReady);
  pages.events.on("pagerendered", ({ error }: { error: Error | null }) => error && onReady());
  return group;
}
