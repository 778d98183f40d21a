import { resolve } from "node:path";
import { ChangeBurst } from "@kyr/agent-runtime/files/change-burst.ts";
import { watchDocument } from "@kyr/agent-runtime/files/document-watches.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import { type CanvasContext, isCanvasOnScreen } from "@kyr/desktop-protocol/records.ts";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";
import type { WiringContext } from "./wiring-context.ts";

interface Followed {
  agentId: string;
  docPath: string;
  stop: () => void;
}

/**
 * Follows the document on screen when it lies outside its job's folder, where no other watch sees it.
 * The returned function takes each new context of a canvas.
 */
export function createOutsideDocumentWatch(
  broadcast: (event: DesktopEvent) => void,
  context: Pick<WiringContext, "outsidePath" | "workspaceRootByAgent">,
): (agentId: string, canvas: CanvasContext | null) => void {
  let followed: Followed | undefined;

  async function follow(document: Followed): Promise<void> {
    const { agentId, docPath } = document;
    const root = context.workspaceRootByAgent.get(agentId);
    if (root === undefined) return;
    await assertAnswers(resolve(root, docPath));
    const path = await context.outsidePath(root, docPath);
    if (path === undefined || followed !== document) return;
    const burst = new ChangeBurst(() => broadcast({ type: "fs-changed", agentId, root }));
    const stopWatch = watchDocument(path, () => burst.add());
    document.stop = () => {
      stopWatch();
      burst.drop();
    };
  }

  return (agentId, canvas) => {
    const isShown = canvas?.kind === "document" && isCanvasOnScreen(canvas);
    const isOfFollowed = followed?.agentId === agentId;
    if (isShown ? isOfFollowed && followed?.docPath === canvas.docPath : !isOfFollowed) return;
    followed?.stop();
    followed = isShown ? { agentId, docPath: canvas.docPath, stop() {} } : undefined;
    // A document that can't be found is not on screen either.
    if (followed) follow(followed).catch(() => {});
  };
}
