/*
 * Puts a shell script named `fc-match` first on the search path, so that the lookup is checked
 * without depending on the machine's own fonts.
 */
import { chmodSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { findMachineFont } from "./machine-fonts.ts";

const STYLE = { font: "serif", bold: true, italic: false } as const;

test.runIf(process.platform === "linux")(
  "the font that suits the characters is read, and a machine that can't look it up has none",
  async () => {
    const folder = temporaryFolder();
    const [font, program] = [join(folder, "a font.ttf"), join(folder, "fc-match")];
    writeFileSync(font, "letters");
    // The third argument is the pattern, after `--format` and its value. The path is printed only
    // if it holds family, weight and the code points in hex: 434 for д, 1f600 for 😀.
    writeFileSync(
      program,
      `#!/bin/sh\ncase "$3" in *serif*:bold:*"charset=434 1f600"*) printf %s "${font}";; esac\n`,
    );
    chmodSync(program, 0o755);
    vi.stubEnv("PATH", folder + delimiter + process.env.PATH);
    expect(String(Buffer.from((await findMachineFont("д😀", STYLE)) ?? []))).toBe("letters");
    // Now the program can't be started, and the failure must become undefined instead of an error.
    vi.stubEnv("PATH", "");
    expect(await findMachineFont("д", STYLE)).toBeUndefined();
    vi.unstubAllEnvs();
  },
);
