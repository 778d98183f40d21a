/** The URL scheme of the app's own pages. */
export const APP_SCHEME = "kyr-app";

/** The app's bundle identifier, which is the host of its pages. */
export const APP_HOST = "desktop.tessary.example";

/** The app as an origin: what hosted viewer sessions and crash reports know it by. */
export const APP_ORIGIN = `${APP_SCHEME}://${APP_HOST}`;
