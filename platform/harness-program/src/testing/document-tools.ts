import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { OpenDocuments } from "../app/open-documents.ts";
import { JobFiles } from "../documents/job-files.ts";
import { DocumentLibrary } from "../documents/library.ts";
import { KnownTexts } from "../tools/known-texts.ts";
import { readTool } from "../tools/read-tool.ts";
import { searchTools } from "../tools/search-tools.ts";
import { writeTools } from "../tools/write-tools.ts";

/** The tools of a job whose folder holds these files. Each gives its result as text. */
export function toolsOn(contents: Record<string, string | Uint8Array>) {
  const root = temporaryFolder();
  for (const [name, content] of Object.entries(contents)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), content);
  }
  const files = new JobFiles({
    root,
    hasLinksOnly: false,
    isUnconfined: false,
    deniedReads: [],
    deniedWrites: [],
  });
  const library = new DocumentLibrary({ workdir: root, docbundlesRoot: temporaryFolder() });
  const openDocuments = new OpenDocuments(undefined);
  const knownTexts = new KnownTexts();
  const tools = [
    readTool(files, library, openDocuments, knownTexts),
    ...searchTools(files, library),
    ...writeTools(files, openDocuments, knownTexts),
  ];
  const use = async (name: string, args: object): Promise<string> => {
    const { content } = await tools.find((tool) => tool.name === name)!.execute("call-1", args);
    return content.map((part) => (part.type === "text" ? part.text : part.mimeType)).join("\n");
  };
  return { root, use };
}
