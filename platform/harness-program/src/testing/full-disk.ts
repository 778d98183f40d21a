import fs, { openSync, promises } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { onTestFinished, vi } from "vitest";

/**
 * Lets no file take any content until the test ends, or calls the function that this returns. As on a
 * disk that is full, new files appear all the same. The error is the system's own.
 */
export function fillDisk(): () => void {
  const { writeFile } = promises;
  const { writeSync } = fs;
  const full = openSync("/dev/full", "w");
  const writes = [
    vi.spyOn(promises, "writeFile").mockImplementation(async (file, content, options) => {
      if (typeof file === "string") await writeFile(file, "", options);
      await writeFile("/dev/full", content);
    }),
    vi
      .spyOn(fs, "writeSync")
      .mockImplementation((_: number, content: unknown) => writeSync(full, content as string)),
  ];
  syncBuiltinESMExports();
  const makeRoom = () => {
    for (const write of writes) write.mockRestore();
    syncBuiltinESMExports();
  };
  onTestFinished(makeRoom);
  return makeRoom;
}
