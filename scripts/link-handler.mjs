// Lets a Linux desktop open the app's own links, such as the one that ends a purchase in the browser.
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/**
 * Offers a command as a program for `tessary:` links. It changes no default: a desktop where the person
 * has chosen another program for them keeps to that. Failures are ignored, as the app works without it.
 * @param {string[]} command the program and its arguments; the link is added to them
 */
export function offerLinkHandler(command) {
  if (process.platform !== "linux") return;
  const folder = join(
    process.env.XDG_DATA_HOME || join(homedir(), ".local", "share"),
    "applications",
  );
  const file = join(folder, "tessary.desktop");
  const text = desktopEntry(command);
  try {
    if (existsSync(file) && readFileSync(file, "utf8") === text) return;
    mkdirSync(folder, { recursive: true });
    writeFileSync(file, text);
    spawnSync("update-desktop-database", [folder]);
  } catch {}
}

/** @param {string[]} command */
function desktopEntry(command) {
  return `[Desktop Entry]
Type=Application
Name=Tessary
Exec=${command.map(quoted).join(" ")} %u
NoDisplay=true
MimeType=x-scheme-handler/tessary;
`;
}

/**
 * An argument as the "Exec" key takes it: quoted, then escaped again as every value of the file. Some
 * desktops don't understand quotes, so a plain argument has none.
 * @param {string} argument
 */
function quoted(argument) {
  if (/^[\w/.-]+$/.test(argument)) return argument;
  const escaped = argument.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%");
  return `"${escaped.replaceAll("\\", "\\\\")}"`;
}
