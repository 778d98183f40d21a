import { readFile } from "node:fs/promises";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import shipped from "../../../resources/samples/sample-agreement.json" with { type: "json" };

/** Its name in the workspace of the sample job. */
export const SAMPLE_AGREEMENT_NAME = "Sample agreement.docx";

/** Whether nobody has changed this copy of it. */
export function isSampleAgreement(bytes: Uint8Array): boolean {
  return sha256Hex(bytes) === shipped.sha256;
}

/** The document of the sample job. Throws unless it is the one that this build was made with. */
export async function readSampleAgreement(path: string): Promise<Uint8Array> {
  if (!path) throw new Error("The sample agreement is unavailable.");
  const bytes = await readFile(path);
  if (isSampleAgreement(bytes)) return bytes;
  throw new Error("The sample agreement did not match the bundled version.");
}
