/** The channel on which a page's crash client hands its events, as JSON text, to the main process. */
export const CRASH_REPORT_CHANNEL = "kyr:crash-report";

/** The longest text that a crash client keeps in a report. */
export const MAX_REPORT_VALUE_LENGTH = 200;

/** Switches off everything that a crash client would collect about the person by default. */
export const NO_PERSONAL_DATA = {
  userInfo: false,
  cookies: false,
  httpHeaders: false,
  httpBodies: [],
  urlQueryParams: false,
  stackFrameVariables: false,
  frameContextLines: 0,
};
