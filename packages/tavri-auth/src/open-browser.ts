/*
 * Opens a URL with the platform's own opener program, or `xdg-open` where the table names none.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";

const run = promisify(execFile);

/** Shows a web page in the system's default browser. */
export async function openInDefaultBrowser(url: string): Promise<void> {
  const [program, ...rest] = BROWSER_OPENERS[process.platform] ?? ["xdg-open"];
  // `execFile` starts no shell, so an `&` in the address needs no quoting.
  await run(program, [...rest, url]);
}

const BROWSER_OPENERS: Partial<Record<NodeJS.Platform, [string, ...string[]]>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"],
};
