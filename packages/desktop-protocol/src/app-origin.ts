/** The URL scheme of the app's own pages. */
export const APP_SCHEME = "kyr-app";

/** The app's bundle identifier, which is the host of its pages. */
export const APP_HOST = "desktop.tessary.example";

/** The origin that identifies the app to hosted viewer sessions and in crash reports. */
export const APP_ORIGIN = `${APP_SCHEME}://${APP_HOST}`;
