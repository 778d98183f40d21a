import { execFile } from "node:child_process";
import { readdir, readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, extname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { withTemporaryFolder } from "@kyr/node-kit/with-temporary-folder.ts";

const run = promisify(execFile);

/** The time limit for a thumbnailer. */
const DRAWING_TIME_MS = 20_000;

const THUMBNAILER_FOLDERS = ["/usr/local/share/thumbnailers", "/usr/share/thumbnailers"];

const TYPES: Record<string, string> = {
  ".pdf": "application/pdf",
  ".docx": "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  ".doc": "application/msword",
  ".odt": "application/vnd.oasis.opendocument.text",
  ".md": "text/markdown",
  ".txt": "text/plain",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".svg": "image/svg+xml",
};

/**
 * Renders a file with the system's thumbnailer. Returns a PNG, whose size may differ from the
 * request.
 */
export function drawWithSystem(path: string, longerSide: number): Promise<Uint8Array> {
  return withTemporaryFolder(join(tmpdir(), "thumbnail-"), async (folder) => {
    const isMac = process.platform === "darwin";
    const output = join(folder, isMac ? `${basename(path)}.png` : "thumbnail.png");
    const [program, ...options] = isMac
      ? ["qlmanage", "-t", "-s", String(longerSide), "-o", folder, path]
      : await thumbnailerCommand(path, output, longerSide);
    await run(program!, options, { timeout: DRAWING_TIME_MS });
    return readFile(output);
  });
}

/** The command line of the desktop's thumbnailer for this type of file. */
async function thumbnailerCommand(
  path: string,
  output: string,
  longerSide: number,
): Promise<string[]> {
  const type = TYPES[extname(path).toLowerCase()];
  for (const folder of THUMBNAILER_FOLDERS) {
    for (const name of await readdir(folder).catch(() => [])) {
      const entry = await readFile(join(folder, name), "utf8");
      const line = /^Exec=(.+)$/m.exec(entry)?.[1];
      const types = /^MimeType=(.+)$/m.exec(entry)?.[1]?.split(";") ?? [];
      if (!line || !type || !types.includes(type)) continue;
      const values: Record<string, string> = {
        "%i": path,
        "%u": pathToFileURL(path).href,
        "%o": output,
        "%s": String(longerSide),
      };
      return line.split(/\s+/).map((word) => values[word] ?? word);
    }
  }
  throw new Error(`This system draws no thumbnail of ${basename(path)}.`);
}
