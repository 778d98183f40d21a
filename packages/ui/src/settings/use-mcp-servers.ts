import type { McpServerListing } from "@kyr/desktop-protocol/results.ts";
import { useCallback, useEffect, useState } from "react";
import { useIpc } from "../ipc-context.tsx";
import { type Loaded, toLoaded } from "../lib/use-loaded.ts";
import { useRequest } from "../lib/use-request.ts";
import { useDesktopEvent } from "../use-desktop-event.ts";
import { serverNameFor } from "./server-name.ts";
import type { ServerEntry } from "./server-row.tsx";

/** The server that a connect or a sign-in is running for. */
interface SigningIn {
  name: string;
  canCancel: boolean;
}

/** The MCP servers' listing and its changes, of which one runs at a time. */
export function useMcpServers() {
  const ipc = useIpc();
  const [listing, setListing] = useState<Loaded<McpServerListing>>({ kind: "loading" });
  const [url, setUrl] = useState("");
  const [signingIn, setSigningIn] = useState<SigningIn>();
  const { pending, error, setError, run } = useRequest();
  const servers = listing.kind === "loaded" ? listing.value.servers : [];

  const reload = useCallback(() => void toLoaded(ipc.getMcpServers()).then(setListing), [ipc]);
  useEffect(reload, [reload]);
  useDesktopEvent("mcp-servers-skipped", reload);

  const change = (send: () => Promise<McpServerListing>, target?: SigningIn) =>
    run(async () => {
      setSigningIn(target);
      try {
        setListing({ kind: "loaded", value: await send() });
      } catch (failure) {
        reload();
        throw failure;
      } finally {
        setSigningIn(undefined);
      }
    });

  function connect() {
    const address = url.trim();
    const name = serverNameFor(address, new Set(servers.map((server) => server.name)));
    if (name === undefined) return setError("Enter a URL starting with https://.");
    const send = async () => {
      const connected = await ipc.connectMcpServer(name, address);
      setUrl("");
      return connected;
    };
    change(send, { name, canCancel: true });
  }

  // Cancelling deletes the stored sign-in, so a sign-in that replaces a good one can't be cancelled.
  const signIn = ({ name, signedIn }: ServerEntry) =>
    change(() => ipc.signInMcpServer(name), { name, canCancel: !signedIn });

  const remove = (name: string) =>
    change(async () => {
      // Another window or a program may have added servers since the list was shown.
      const latest = await ipc.getMcpServers();
      const rest = latest.servers
        .filter((server) => server.name !== name)
        .map((server) => [
          server.name,
          { url: server.url, ...(server.public && { public: true }) },
        ]);
      return ipc.setMcpServers(Object.fromEntries(rest));
    });

  /** The running change then fails, and reports the cancellation. */
  const cancel = (name: string) => void ipc.signOutMcpServer(name).catch(() => {});

  return { listing, url, setUrl, signingIn, pending, error, connect, signIn, remove, cancel };
}
