/*
 * Hands the desktop client down the component tree, so that components reach it without passing it
 * through props.
 */
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { createContext, type ReactNode, useContext } from "react";

/** The desktop client of the page; null outside any provider. */
const IpcContext = createContext<DesktopClient | null>(null);

export function IpcProvider({ client, children }: { client: DesktopClient; children: ReactNode }) {
  return <IpcContext value={client}>{children}</IpcContext>;
}

export function useIpc(): DesktopClient {
  const client = useContext(IpcContext);
  // Fails at the call, where the absent provider is easy to find.
  if (!client) throw new Error("useIpc() must be called within an <IpcProvider>");
  return client;
}
