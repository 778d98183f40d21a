/*
 * Writes the desktop entry into a temporary data folder and checks its escaping, that no file of
 * default programs appears, and that an outdated entry is replaced.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { offerLinkHandler } from "./link-handler.mjs";

test.runIf(process.platform === "linux")(
  "a desktop learns which command opens the app's links, and keeps its own choices",
  () => {
    const dataHome = temporaryFolder();
    vi.stubEnv("XDG_DATA_HOME", dataHome);
    const folder = join(dataHome, "applications");
    // The second argument has each character that needs care. `$` becomes `\$` and then `\\$`, a
    // backslash ends up as four, and `%` is doubled; `/bin/node` is plain and stays unquoted.
    offerLinkHandler(["/bin/node", '/my "apps"/100%/$x\\open.mjs']);
    const text = readFileSync(join(folder, "tessary.desktop"), "utf8");
    expect(text).toContain(String.raw`Exec=/bin/node "/my \\"apps\\"/100%%/\\$x\\\\open.mjs" %u`);
    expect(text).toContain("MimeType=x-scheme-handler/tessary;");
    expect(readdirSync(folder)).not.toContain("mimeapps.list");

    writeFileSync(join(folder, "tessary.desktop"), "old");
    offerLinkHandler(["/bin/node"]);
    expect(readFileSync(join(folder, "tessary.desktop"), "utf8")).toContain("/bin/node %u");
  },
);
