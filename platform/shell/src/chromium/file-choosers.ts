import type { DevToolsSession } from "./devtools.ts";

const SEND_CANCEL = `function () { this.dispatchEvent(new Event("cancel", { bubbles: true })) }`;

/**
 * Has the person choose a file in the shell's picker when a frame asks for one. Any script can do so at
 * a click, and the browser's own dialog would take the keys that the person goes on to type.
 */
export function answerFileChoosers(
  session: DevToolsSession,
  chooseFile: () => Promise<string | undefined>,
): void {
  let isChoosing = false;

  async function choose(backendNodeId: number): Promise<void> {
    // Holds the field, which the page may not keep itself while the person looks for the file.
    const { object } = await session.send("DOM.resolveNode", { backendNodeId });
    const objectId = object.objectId!;
    const path = await chooseFile();
    await (path
      ? session.send("DOM.setFileInputFiles", { files: [path], objectId })
      : session.send("Runtime.callFunctionOn", { objectId, functionDeclaration: SEND_CANCEL }));
    session.post("Runtime.releaseObject", { objectId });
  }

  session.post("Page.setInterceptFileChooserDialog", { enabled: true });
  session.on("Page.fileChooserOpened", async ({ backendNodeId }) => {
    if (isChoosing || backendNodeId === undefined) return;
    isChoosing = true;
    // The page may have gone meanwhile.
    await choose(backendNodeId).catch(() => {});
    isChoosing = false;
  });
}
