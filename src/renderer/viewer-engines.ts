import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import type { ViewerHandle } from "@kyr/agent-ui/viewer/shared/viewer-handle.ts";
import type { ViewerMountRequest } from "@kyr/desktop-protocol/viewer-mount.ts";

/** A mount request as an engine gets it: with its bytes decoded and its budget reduced. */
export interface EngineMount extends Omit<ViewerMountRequest, "bytesBase64"> {
  bytes: Uint8Array;
  /** True once a newer request has arrived. */
  superseded(): boolean;
  /** Sets what agents' scripts work on; null withdraws it. */
  publishContext(context: object | null): void;
}

/** Mounts a document in the element of a viewer page. */
export type MountEngine = (element: HTMLElement, mount: EngineMount) => Promise<ViewerHandle>;

/** Loads the SDK that draws PDFs. No document comes before the page has loaded, and that waits for the SDK. */
export function loadPdfSdk(): void {
  const src = `${SERVICE_ADDRESSES.pagewellCdn}/pagewell-viewer.js`;
  document.head.append(Object.assign(document.createElement("script"), { src }));
}

/** Mounts with the engine that the request names, which is loaded when it is first needed. */
export const mountWithEngine: MountEngine = async (element, mount) => {
  if (mount.viewerKind === "inkwright") {
    const { mountInkwrightViaInkwright } = await import(
      "@kyr/agent-ui/viewer/docx/inkwright-editor.ts"
    );
    const { bytes, docPath, inkwrightAuthor: author, publishContext } = mount;
    const mode = mount.readOnly ? "view" : mount.isReviewed && "review";
    return mountInkwrightViaInkwright(element, bytes, { docPath, author, mode, publishContext });
  }
  const { mountPdfViaPagewell } = await import("@kyr/agent-ui/viewer/pdf/pdf-viewer.ts");
  return mountPdfViaPagewell(element, mount);
};
