import { ADVANCED_SETTINGS_PATH, describeError } from "@kyr/agent-protocol/errors.ts";
import type { ModelChoice } from "@kyr/agent-protocol/wire.ts";
import type { ModelProviderId } from "@kyr/desktop-protocol/records.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import type { ModelSource } from "./models.ts";

/**
 * The models of the providers that the person has connected. The provider files are read anew each
 * time, so that a job sees a sign-in or a key as soon as it is there.
 */
export function connectedModels(environment: Environment): ModelSource {
  let clients: ReturnType<typeof loadClients> | undefined;
  return {
    async resolve(wanted) {
      const { choice, model, authFile } = await findModel(wanted, environment);
      return {
        choice,
        model,
        async stream(...request) {
          clients ??= loadClients(environment);
          return (await clients)(authFile).streamSimple(...request);
        },
      };
    },
  };
}

async function findModel({ provider, modelId }: Partial<ModelChoice>, environment: Environment) {
  const [{ resolveModel }, { modelAuthFile }] = await Promise.all([
    import("@kyr/harness/llm/models.ts"),
    import("@kyr/harness/llm/provider-status.ts"),
  ]);
  const authFile = modelAuthFile(environment);
  try {
    const found = resolveModel({
      requestedModel: modelId,
      provider: provider as ModelProviderId | undefined,
      environment,
      authFile,
      caller: "This task",
    });
    const choice = { provider: found.provider, modelId: found.modelId };
    return { choice, model: found.model, authFile };
  } catch (error) {
    // People connect providers in the app; there is no command for it.
    const advice = `sign in to Veltrane Tavri, or connect a provider in ${ADVANCED_SETTINGS_PATH}`;
    const message = describeError(error).replace(/run `veltrane-harness .*`/, advice);
    throw new Error(message, { cause: error });
  }
}

/** The clients of the providers are large, and first needed when a model is asked. */
async function loadClients(environment: Environment) {
  const [{ modelProviders }] = await Promise.all([
    import("@kyr/harness/llm/model-providers.ts"),
    useCloudSignIn(environment),
  ]);
  return modelProviders;
}

/** Authenticates to the AI gateway with the app's sign-in, which either process may renew. */
async function useCloudSignIn(environment: Environment): Promise<void> {
  const [{ setAiGatewaySession }, credentials, { getToken, HeadlessAuthError }, config] =
    await Promise.all([
      import("@kyr/harness/llm/ai-gateway.ts"),
      import("@kyr/tavri-auth/credentials.ts"),
      import("@kyr/tavri-auth/get-token.ts"),
      import("@kyr/tavri-auth/oauth-config.ts"),
    ]);
  const credentialsPath = credentials.defaultTavriCredentialsPath(environment);
  const hosts = config.hostsFromEnv({ credentialsPath, headless: true }, environment);
  const flow = config.buildOAuthConfig(hosts);
  const token = () =>
    getToken(flow).catch((error) => {
      if (!(error instanceof HeadlessAuthError)) throw error;
      throw new Error("You are signed out of Veltrane Tavri. Sign in again to go on.", {
        cause: error,
      });
    });
  setAiGatewaySession({ endpoint: hosts.tavriApiBaseUrl, token });
}
