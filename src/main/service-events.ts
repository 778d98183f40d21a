import type { AgentManager } from "@kyr/agent-runtime/tasks/agent-manager.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { ApiKeyService } from "./account/api-key-service.ts";
import {
  type ModelAuthService,
  routeSignInThroughAiGateway,
} from "./account/model-auth-service.ts";
import type { TavriAuthService } from "./account/tavri-auth-service.ts";
import type { VudApiKeyService } from "./account/vud-api-key-service.ts";

export interface TellingServices {
  auth: TavriAuthService;
  apiKey: ApiKeyService;
  vudApiKey: VudApiKeyService;
  modelAuth: ModelAuthService;
  agentManager: AgentManager;
}

/** Passes on to the pages what the services tell, for the life of the process. */
export function tellPages(
  { auth, apiKey, vudApiKey, modelAuth, agentManager }: TellingServices,
  broadcast: (event: DesktopEvent) => void,
): void {
  auth.onStatusChanged((status) => broadcast({ type: "auth-changed", status }));
  auth.onRefused((refusal) => broadcast({ type: "tavri-refused", refusal }));
  apiKey.onStatusChanged((status) => broadcast({ type: "api-key-changed", status }));
  vudApiKey.onStatusChanged((status) => broadcast({ type: "vud-api-key-changed", status }));
  // A key makes models available, too.
  apiKey.onStatusChanged(() => {
    modelAuth.getStatus().then(
      (status) => broadcast({ type: "model-auth-changed", status }),
      (error) => console.error("[model-auth] status after an API key change:", error),
    );
  });
  modelAuth.onStatusChanged((status) => broadcast({ type: "model-auth-changed", status }));
  // After the pages have heard of the sign-in.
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
  agentManager.onChatUpdated((agentId, messageId, parts) =>
    broadcast({ type: "chat-updated", agentId, messageId, parts }),
  );
  agentManager.onInboxUpdated((items) => broadcast({ type: "inbox-updated", items }));
}
