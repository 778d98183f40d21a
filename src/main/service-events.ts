/*
 * Passes the notifications of the sign-in, key and agent services to one `broadcast` callback,
 * each as a typed desktop event. Nothing is stored or returned, so the listeners can't be taken
 * off again: a second call with the same services would register them all twice. Most events just
 * wrap what the service reported, but a change of the API key also makes the code ask for the
 * model status. The order of registration matters for sign-ins.
 */
import type { AgentManager } from "@kyr/agent-runtime/tasks/agent-manager.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { ApiKeyService } from "./account/api-key-service.ts";
import {
  type ModelAuthService,
  routeSignInThroughAiGateway,
} from "./account/model-auth-service.ts";
import type { TavriAuthService } from "./account/tavri-auth-service.ts";
import type { VudApiKeyService } from "./account/vud-api-key-service.ts";

interface ObservableServices {
  auth: TavriAuthService;
  apiKey: ApiKeyService;
  vudApiKey: VudApiKeyService;
  modelAuth: ModelAuthService;
  agentManager: AgentManager;
}

/** Turns the notifications of the services into desktop events, for the life of the process. */
export function broadcastServiceEvents(
  { auth, apiKey, vudApiKey, modelAuth, agentManager }: ObservableServices,
  broadcast: (event: DesktopEvent) => void,
): void {
  auth.onStatusChanged((status) => broadcast({ type: "auth-changed", status }));
  auth.onRefused((refusal) => broadcast({ type: "tavri-refused", refusal }));
  apiKey.onStatusChanged((status) => broadcast({ type: "api-key-changed", status }));
  // Sends only its own event; the model status is not read again for this key.
  vudApiKey.onStatusChanged((status) => broadcast({ type: "vud-api-key-changed", status }));
  // A key makes models available, too.
  apiKey.onStatusChanged(() => {
    // The status arrives later, through a promise that nobody awaits, so a rejection must be
    // caught here. It is logged, and no model event goes out for that change.
    modelAuth.getStatus().then(
      (status) => broadcast({ type: "model-auth-changed", status }),
      (error) => console.error("[model-auth] status after an API key change:", error),
    );
  });
  modelAuth.onStatusChanged((status) => broadcast({ type: "model-auth-changed", status }));
  // Subscribed last, so that the pages learn of a sign-in before its gateway session.
  routeSignInThroughAiGateway(auth, modelAuth);

  agentManager.onAgentUpdated((agent) => broadcast({ type: "agent-updated", agent }));
  agentManager.onAgentRemoved((agentId) => broadcast({ type: "agent-removed", agentId }));
  agentManager.onChatSeeded((agentId, messages) =>
    broadcast({ type: "chat-seeded", agentId, messages }),
  );
  agentManager.onChatRewound((agentId, messages) =>
    broadcast({ type: "chat-rewound", agentId, messages }),
  );
  agentManager.onChatAppended((agentId, message) =>
    broadcast({ type: "chat-appended", agentId, message }),
  );
  // Names the message by `messageId` and carries only its parts, where an append carries the whole
  // message.
  agentManager.onChatUpdated((agentId, messageId, parts) =>
    broadcast({ type: "chat-updated", agentId, messageId, parts }),
  );
  agentManager.onInboxUpdated((items) => broadcast({ type: "inbox-updated", items }));
}
