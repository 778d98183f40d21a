import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { createInkwrightSystem } from "@kyr/inkwright-engine/node.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { type AuthoringOptions, createEngine } from "../engine.ts";
import { ENTRY_RELATIVE_PATH } from "../errors.ts";
import { stagedAuthoringRuntime } from "../runtime.ts";

const ENGINE_SOURCE = join(
  import.meta.dirname,
  "../../../../platform/inkwright-engine/src/node.ts",
);

/** The surface over the real engine, which is not looked for on disk. */
export function testEngine(options: AuthoringOptions = {}) {
  return createEngine({ createSystem: createInkwrightSystem, ...options });
}

/** Makes a folder an SDK home whose entry is this module, by default the engine's sources. */
export function sdkHome(
  home = temporaryFolder(),
  entry = `export * from "${pathToFileURL(ENGINE_SOURCE)}";`,
): string {
  putFile(join(home, ENTRY_RELATIVE_PATH), entry);
  writeFileSync(join(home, "lib/inkwright.wasm"), "");
  return home;
}

/** A document runtime folder in which an `sdkHome` is staged, for a thread or process to find. */
export function stagedRuntime(entry?: string): string {
  const runtimeDir = temporaryFolder();
  sdkHome(stagedAuthoringRuntime(runtimeDir).inkwright, entry);
  return runtimeDir;
}

/** An editor's document, which runs scripts from their text and passes values as JSON, as a page does. */
export async function openInEditor(bytes: Uint8Array) {
  const document = await (await createInkwrightSystem()).import(bytes, { fileName: "open.docx" });
  const crossed = (value: unknown) => JSON.parse(JSON.stringify(value ?? null));
  async function evaluate(source: string, arg?: unknown, author = "The person") {
    document.setParticipant({ author });
    return crossed(await new Function(`return (${source})`)()({ document }, crossed(arg)));
  }
  return { document, evaluate };
}
