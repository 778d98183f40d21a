/** The module that runs in the viewer's frame, and in a page that draws thumbnails. */
import type { ViewWindow } from "../contract.ts";
import { openView } from "./view.ts";

Object.assign(window, { openView } satisfies ViewWindow);

export { drawFirstPage } from "./first-page.ts";
