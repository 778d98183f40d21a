import type { ModelProviderId } from "@kyr/desktop-protocol/records.ts";
import type { HomeEnvironment } from "@kyr/runtime-contract/harness-paths.ts";
import type { ModelSource } from "./models.ts";

/**
 * The models of the providers that the person has connected. The provider files are read anew each
 * time, so that a task sees a sign-in or a key as soon as it is there.
 */
export function connectedModels(environment: HomeEnvironment): ModelSource {
  return {
    async resolve({ provider, modelId }) {
      const { modelAuthFile, resolveModel } = await import("@kyr/harness/llm/models.ts");
      const authFile = modelAuthFile(environment);
      const found = resolveModel({
        requestedModel: modelId,
        provider: provider as ModelProviderId | undefined,
        environment,
        authFile,
        caller: "harness",
      });
      return {
        choice: { provider: found.provider, modelId: found.modelId },
        model: found.model,
        // The clients of the providers are large, and first needed when a model is asked.
        async stream(...request) {
          const { modelProviders } = await import("@kyr/harness/llm/model-providers.ts");
          await useCloudSignIn(environment);
          return modelProviders(authFile).streamSimple(...request);
        },
      };
    },
  };
}

/** Reaches the AI gateway with the sign-in of the app, which both renew. */
async function useCloudSignIn(environment: HomeEnvironment): Promise<void> {
  const [{ setAiGatewaySession }, credentials, { getToken }, config] = await Promise.all([
    import("@kyr/harness/llm/ai-gateway.ts"),
    import("@kyr/tavri-auth/credentials.ts"),
    import("@kyr/tavri-auth/get-token.ts"),
    import("@kyr/tavri-auth/oauth-config.ts"),
  ]);
  const credentialsPath = credentials.defaultTavriCredentialsPath(environment);
  const hosts = config.hostsFromEnv({ credentialsPath, headless: true }, environment);
  const flow = config.buildOAuthConfig(hosts);
  setAiGatewaySession({ endpoint: hosts.tavriApiBaseUrl, token: () => getToken(flow) });
}
