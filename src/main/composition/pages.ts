import { APP_PAGE_URL } from "../pages/app-protocol.ts";
import { DEVELOPMENT_RENDERER_VARIABLE, updatePageEgressServer } from "../pages/page-egress.ts";
import { createShellServerTransport } from "../pages/shell-server-transport.ts";
import type { Base } from "./base.ts";

/** The transport to the pages, the address that they are loaded from, and the server that they reach. */
export function composePages({ shell, env, mainWindow }: Base) {
  const developmentRendererUrl =
    (!shell.app.isPackaged && env[DEVELOPMENT_RENDERER_VARIABLE]) || undefined;
  return {
    transport: createShellServerTransport({
      messages: shell.messages,
      canvasSender: () => mainWindow()?.page,
    }),
    developmentRendererUrl,
    appRendererUrl: developmentRendererUrl ?? APP_PAGE_URL,
    movePageEgress: (cloudServerUrl: string) =>
      updatePageEgressServer({ session: shell.session, developmentRendererUrl, cloudServerUrl }),
  };
}
