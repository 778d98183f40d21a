import type { SidebarMode } from "../contract.ts";
import { element, textButton } from "./element.ts";
import { outlineView } from "./outline.ts";
import type { Pages } from "./pages.ts";
import type { PlaceKeeper } from "./place.ts";
import { Thumbnails } from "./thumbnails.ts";
import type { ViewStateStore } from "./view-state.ts";

/** Creates the sidebar with its thumbnails and outline. Each is built when it is first shown. */
export function createSidebar(
  pages: Pages,
  place: PlaceKeeper,
  state: ViewStateStore,
): HTMLElement {
  const tab = (label: string, sidebarMode: SidebarMode) => {
    const button = textButton(label, () => state.update({ sidebarMode }));
    state.follow("sidebarMode", (mode) => (button.ariaPressed = String(mode === sidebarMode)));
    return button;
  };
  const tabs = element(
    "header",
    {},
    tab("Pages", "THUMBNAILS"),
    tab("Outline", "DOCUMENT_OUTLINE"),
  );
  const sidebar = element("aside", { className: "Ormskel-Sidebar", ariaLabel: "Sidebar" }, tabs);
  let thumbnails: Thumbnails | undefined;
  let outline: Promise<HTMLElement> | undefined;

  const loadOutline = async () => {
    const items = await pages.document.getOutline().catch(() => null);
    return outlineView(items, (destination) => void pages.links.goToDestination(destination));
  };
  state.follow("sidebarMode", async (mode) => {
    sidebar.hidden = mode === null;
    if (mode === "THUMBNAILS") {
      thumbnails ??= new Thumbnails(pages, (pageIndex) => place.goTo({ pageIndex }));
      showPanel(thumbnails.element);
      thumbnails.markCurrent(state.current.currentPageIndex);
    } else if (mode === "DOCUMENT_OUTLINE") {
      outline ??= loadOutline();
      const panel = await outline;
      if (state.current.sidebarMode === mode) showPanel(panel);
    }
  });
  state.follow("currentPageIndex", (pageIndex) => thumbnails?.markCurrent(pageIndex));

  function showPanel(panel: HTMLElement): void {
    tabs.nextElementSibling?.remove();
    sidebar.append(panel);
  }
  return sidebar;
}
