import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { folderOf } from "@kyr/test-kit/write-files.ts";
import { OpenDocuments } from "../app/open-documents.ts";
import { Permissions } from "../app/permissions.ts";
import { JobFiles } from "../documents/job-files.ts";
import { DocumentLibrary } from "../documents/library.ts";
import { copyTool } from "../tools/copy-tool.ts";
import { KnownTexts } from "../tools/known-texts.ts";
import { readTool } from "../tools/read-tool.ts";
import { searchTools } from "../tools/search-tools.ts";
import type { Tool } from "../tools/tool.ts";
import { writeTools } from "../tools/write-tools.ts";

/** The tools of a job whose folder holds these files. Each gives its result as text. */
export function toolsOn(contents: Record<string, string | Uint8Array>) {
  const root = folderOf(contents);
  const files = confinedFiles(root);
  const library = new DocumentLibrary({
    workdir: root,
    docbundlesRoot: temporaryFolder(),
    patienceMs: 600_000,
  });
  const openDocuments = new OpenDocuments(undefined);
  const knownTexts = new KnownTexts();
  const tools = [
    readTool(files, library, openDocuments, knownTexts),
    ...searchTools(files, library),
    ...writeTools(files, openDocuments, knownTexts, new Permissions()),
    copyTool(files, openDocuments),
  ];
  const inView: string[] = [];
  async function use(name: string, args: object): Promise<string> {
    const result = await textFromTool(tools, name, args);
    inView.push(result, ...Object.values(args));
    knownTexts.setInView(inView);
    return result;
  }
  return { root, use };
}

/** The files of a sandboxed job in this folder, with no further place denied. */
export function confinedFiles(root: string): JobFiles {
  return new JobFiles({
    root,
    hasLinksOnly: false,
    isUnconfined: false,
    deniedReads: [],
    deniedWrites: [],
  });
}

/** Calls a tool by its name and returns the result as text. A picture appears as its media type. */
export async function textFromTool(
  tools: readonly Tool[],
  name: string,
  args: object,
  signal?: AbortSignal,
): Promise<string> {
  const parts = await tools.find((tool) => tool.name === name)!.execute("call-1", args, signal);
  return parts.map((part) => (part.type === "text" ? part.text : part.mimeType)).join("\n");
}
