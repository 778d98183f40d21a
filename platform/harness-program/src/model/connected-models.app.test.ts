/*
 * Starts the program as a job process against local test services and checks what the person reads
 * when a model is asked: a sign-in error, an answer with a citation, and a refusal for lack of
 * credits. The signed-in tests share signedInHome, which connects the gateway in a home folder
 * before the process starts. The environment it returns points that process at the services'
 * origin and at a credentials file that a test can delete.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { connectAiGateway, setAiGatewaySession } from "@kyr/harness/llm/ai-gateway.ts";
import { modelAuthFile } from "@kyr/harness/llm/provider-status.ts";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { tokensOf } from "@kyr/local-services/testing/visitor.ts";
import { writeCachedCredentials } from "@kyr/tavri-auth/credentials.ts";
import { DEFAULT_SCOPES, TESSARY_DESKTOP_CLIENT_ID } from "@kyr/tavri-auth/oauth-config.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { serveLiveHost } from "../testing/live-host-server.ts";
import { startJobProcess } from "../testing/program-process.ts";

/** A home whose person is signed in to the cloud on this machine, with a token that has run out. */
async function signedInHome() {
  const services = await startTestServices();
  const { origin } = services;
  const home = temporaryFolder();
  const credentialsPath = join(home, "credentials.json");
  const { access_token: accessToken, refresh_token: refreshToken } = await tokensOf(origin);
  // This session holds for the test's own process. The job process sets one of its own from the
  // credentials file, in useCloudSignIn.
  setAiGatewaySession({ endpoint: origin, token: () => accessToken });
  await connectAiGateway(modelAuthFile({ VELTRANE_HARNESS_HOME: home }), origin);
  writeCachedCredentials(credentialsPath, {
    accessToken,
    refreshToken,
    expiresAt: 0,
    clientId: TESSARY_DESKTOP_CLIENT_ID,
    scopes: [...DEFAULT_SCOPES],
  });
  const environment = {
    VELTRANE_TAVRI_CREDENTIALS_PATH: credentialsPath,
    TAVRI_API_BASE_URL: origin,
    AUTH_SERVER_URL: origin,
  };
  return { home, services, environment };
}

test("without a sign-in or a provider, the person learns where to get one", async () => {
  const { home, environment } = await signedInHome();
  const { app } = await startJobProcess(home, temporaryFolder(), { entry: "main.ts", environment });
  // The provider stays connected in the home folder, so a model is still found. The token is
  // fetched only when the model is asked, so the missing file shows up as the last line of the
  // answer.
  rmSync(environment.VELTRANE_TAVRI_CREDENTIALS_PATH);
  expect((await app.ask("Hello")).at(-1)).toBe(
    "error: You are signed out of Veltrane Tavri. Sign in again to go on.",
  );

  // With no provider in this home, finding the model fails before anything is asked of it, and the
  // request itself is rejected.
  const unconnected = await startJobProcess(temporaryFolder(), temporaryFolder(), {
    entry: "main.ts",
  });
  await expect(unconnected.app.request({ type: "prompt", text: "Hello" })).rejects.toThrow(
    "This task: no model credential is configured — sign in to Veltrane Tavri, or connect a provider in Settings",
  );
});

test("the gateway's model answers from the documents, with citations, while there are credits", async () => {
  const { home, services, environment } = await signedInHome();
  const liveHost = await serveLiveHost(() => null);
  const folder = temporaryFolder();
  const lease = [
    paragraph(100, "The rent is due on the first day of each month."),
    paragraph(100, "Either party may end this lease with ninety days' notice in writing."),
  ];
  writeFileSync(join(folder, "lease.pdf"), await samplePdf(lease));
  const { app } = await startJobProcess(home, folder, {
    entry: "main.ts",
    environment: {
      ...environment,
      VELTRANE_LIVE_HOST: liveHost.path,
      VELTRANE_LIVE_CALLER: "token",
    },
  });

  const said = await app.ask("How much notice does it take to end the lease?");
  // The notice clause is the second paragraph of the lease and is cited on page 2. The block is
  // matched by form only, as eight hex digits, and the s flag lets the match run across line
  // breaks.
  expect(said.at(-1)).toMatch(/ninety days' notice.*\(lease\.pdf#page=2&block=[0-9a-f]{8}\)/s);

  const body = { error: { code: "monthly_limit_reached", message: "The limit is reached." } };
  // Planned after the first answer, so that only the second question meets the refusal.
  services.faults.plan("POST /ai/v1/responses", { kind: "refuse", status: 402, body });
  expect((await app.ask("And when is the rent due?")).at(-1)).toBe("error: The limit is reached.");
  const refusal = { product: "ai_gateway", code: "monthly_limit_reached" };
  const report = ["creditRefusalReport", { token: "token", refusal }];
  // The report comes from another process and may arrive after the reply, hence the polling.
  await expect.poll(() => liveHost.calls).toContainEqual(report);
});
