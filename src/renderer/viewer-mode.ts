// One document serves the main window, the chat overlay and the viewer views. Its query says which.

const VIEWER_MODE_PARAM = "viewer";
const OVERLAY_MODE_PARAM = "overlay";

/** Whether this query belongs to a view that shows documents. */
export function isViewerServiceMode(search: string): boolean {
  return new URLSearchParams(search).get(VIEWER_MODE_PARAM) === "visible";
}

/** Whether this query belongs to the view of the floating chat. */
export function isChatOverlayMode(search: string): boolean {
  return new URLSearchParams(search).get(OVERLAY_MODE_PARAM) === "chat";
}
