import { element } from "./element.ts";
import type { Pages } from "./pages.ts";

/** The curtain is removed after this time at the latest, because a hidden view never draws. */
const LONGEST_WAIT_MS = 1500;

/** Covers the view with a picture of its pages until those have been drawn anew. */
export function coverUntilRedrawn({ scroller, events }: Pages): void {
  const view = scroller.getBoundingClientRect();
  const curtain = element("div", { className: "Ormskel-Curtain" });
  const awaited = new Set<number>();
  for (const canvas of scroller.querySelectorAll<HTMLCanvasElement>(".canvasWrapper canvas")) {
    const { left, top, width, height, bottom } = canvas.getBoundingClientRect();
    if (bottom <= view.top || top >= view.bottom || canvas.width === 0) continue;
    const copy = element("canvas", { width: canvas.width, height: canvas.height });
    copy.getContext("2d")?.drawImage(canvas, 0, 0);
    copy.style.cssText = `left:${left - view.left}px;top:${top - view.top}px;width:${width}px;height:${height}px`;
    curtain.append(copy);
    awaited.add(Number(canvas.closest<HTMLElement>(".page")?.dataset.pageNumber));
  }
  const lift = () => {
    events.off("pagerendered", onDrawn);
    curtain.remove();
  };
  const onDrawn = ({ pageNumber }: { pageNumber: number }) => {
    if (awaited.delete(pageNumber) && awaited.size === 0) lift();
  };
  events.on("pagerendered", onDrawn);
  setTimeout(lift, LONGEST_WAIT_MS);
  scroller.after(curtain);
}
