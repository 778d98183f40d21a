import { promises } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { onTestFinished, vi } from "vitest";

/** Lets no file take any content until the test ends. The error is the system's own. */
export function fillDisk(): void {
  const { writeFile } = promises;
  const write = vi
    .spyOn(promises, "writeFile")
    .mockImplementation((_, content) => writeFile("/dev/full", content));
  syncBuiltinESMExports();
  onTestFinished(() => {
    write.mockRestore();
    syncBuiltinESMExports();
  });
}
