/*
 * Creates the services in the order in which they need each other, then connects them to the
 * pages. Each area's function returns an object, and these are merged into one that later areas
 * pick their needs from. Where two areas need each other, the earlier one gets a function that
 * looks up the later one when it is called. The API, the event relays and the test probes come
 * last, because they take the complete set.
 */
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { AgentDescriptor } from "@kyr/desktop-protocol/records.ts";
import { createDesktopServer } from "@kyr/desktop-protocol/server.ts";
import { followMovedServices } from "./api/moved-services.ts";
import { createDesktopApi } from "./api/wiring.ts";
import { composeAccount } from "./composition/account.ts";
import { composeAgents } from "./composition/agents.ts";
import { type CompositionParts, composeBase } from "./composition/base.ts";
import { composeCanvas } from "./composition/canvas.ts";
import { composeCitations } from "./composition/citations.ts";
import { composeDiagnostics } from "./composition/diagnostics.ts";
import { composeLiveDocuments } from "./composition/live-documents.ts";
import { composeLiveHost, type PostNotice } from "./composition/live-host.ts";
import { composePages } from "./composition/pages.ts";
import { composeSettings } from "./composition/settings.ts";
import { composeUpdates } from "./composition/updates.ts";
import { composeViewers } from "./composition/viewers.ts";
import { composeWindow } from "./composition/window.ts";
import { composeWorkspaces } from "./composition/workspaces.ts";
import { traceBroadcast, tracedDesktopApi } from "./diagnostics/traced-api.ts";
import { broadcastServiceEvents } from "./service-events.ts";
import { installTestProbes } from "./test-probes.ts";
import { createNativeDialogs } from "./window/native-dialogs.ts";

/**
 * Builds and connects every service of the main process, one area at a time. It is synchronous, so
 * no system event can reach a half-built app. A service that needs a later one gets a closure.
 */
export function composeServices(parts: CompositionParts) {
  // Reads pages and diagnostics, which are declared further down. A call before both are assigned
  // throws a ReferenceError, so an area may keep this function while it is composed but must not
  // call it yet.
  const broadcast = (event: DesktopEvent): void => {
    pages.transport.publish(event);
    traceBroadcast(diagnostics.tracer, event);
  };
  // Settings are composed long before the agent manager exists, so they may list agents only after
  // composition.
  const listAgents = (): Promise<AgentDescriptor[]> => agents.agentManager.listAgents();

  const base = composeBase(parts, broadcast);
  const dialogs = createNativeDialogs({ ...base, dialogs: parts.shell.dialogs });
  const workspaces = composeWorkspaces(base);
  const settings = composeSettings(base, listAgents);
  const account = composeAccount(base, settings);
  // Needs the account, because traces are attributed by its current status.
  const diagnostics = composeDiagnostics(base, account);
  const pages = composePages(base);
  const window = composeWindow({ ...base, ...pages });
  const canvas = composeCanvas(base, pages.transport);
  // Later spreads win. The privacy store of diagnostics replaces the one in base, and its update
  // also switches crash reports. With diagnostics before base, that switch would be lost.
  const core = {
    ...base,
    ...dialogs,
    ...workspaces,
    ...settings,
    ...account,
    ...diagnostics,
    ...pages,
    ...canvas,
  };
  const citations = composeCitations(core);
  const viewers = composeViewers(core);
  const liveDocuments = composeLiveDocuments(core, viewers.viewerPool.sources);
  // The live host tells agents about overwritten files through the agent manager, while the agent
  // manager takes beforeTurn and turnContext from the live host. This closure breaks the circle.
  const postNotice: PostNotice = (...notice) => agents.agentManager.postNotice(...notice);
  const liveHost = composeLiveHost({ ...core, ...liveDocuments }, postNotice);
  const agents = composeAgents({ ...core, ...liveHost });
  const updates = composeUpdates(base);

  const services = {
    ...core,
    ...window,
    ...citations,
    ...viewers,
    ...liveDocuments,
    ...liveHost,
    ...agents,
    ...updates,
  };
  installTestProbes(services);
  const api = tracedDesktopApi(createDesktopApi(services), diagnostics.tracer);
  createDesktopServer(api, pages.transport);
  broadcastServiceEvents(services, broadcast);
  followMovedServices(parts.shell.app, services);
  // The live host is composed but not started here. startLiveHost is among the returned services.
  return services;
}
