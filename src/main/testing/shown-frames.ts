import type { Frame, Page } from "playwright-core";

/** The frames of a window that the person can see, those of hidden views left out. */
export async function shownFrames(window: Page): Promise<Frame[]> {
  const frames = window.frames();
  const areShown = await Promise.all(frames.map(isShown));
  return frames.filter((_, index) => areShown[index]);
}

async function isShown(frame: Frame): Promise<boolean> {
  const parent = frame.parentFrame();
  if (!parent) return true;
  // A frame may go while it is looked at.
  const element = await frame.frameElement().catch(() => undefined);
  const isVisible = await element?.isVisible();
  // Its handle would keep the element in memory.
  await element?.dispose();
  return isVisible === true && isShown(parent);
}
