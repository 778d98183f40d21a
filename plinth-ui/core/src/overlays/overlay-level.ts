/** All overlays share one level, so that the one opened last lies on top, whatever its kind. */
export const OVERLAY_LEVEL = 1000;
