import { fauxAssistantMessage } from "@earendil-works/pi-ai";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { createEquipper } from "./equipment.ts";
import { JobServer } from "./job-server.ts";
import { SessionStore } from "./session/session-store.ts";
import { AppSide } from "./testing/app-side.ts";
import { serveLiveHost } from "./testing/live-host-server.ts";
import { answerAsProvider } from "./testing/model-server.ts";
import { PROVIDER_MODELS, providerModels } from "./testing/provider-models.ts";

test.each(PROVIDER_MODELS)("$provider takes all tools of the app ($modelId)", async (choice) => {
  const asked: string[] = [];
  const { origin } = await startTestServer(async (request, response) => {
    await answerAsProvider(request, response, {
      replyTo({ body }) {
        asked.push(body);
        return fauxAssistantMessage("Well.");
      },
    });
  });
  const [folder, liveHost] = [temporaryFolder(), await serveLiveHost(() => null)];
  const environment = {
    HOME: temporaryFolder(),
    VELTRANE_HARNESS_HOME: temporaryFolder(),
    VELTRANE_UNSAFE_MODE: "1",
    VELTRANE_LIVE_HOST: liveHost.path,
    VELTRANE_LIVE_CALLER: "token",
  };
  const job = { jobId: "job-1", workdir: folder, title: "Read", createdAt: 1 };
  const session = new SessionStore(temporaryFolder()).create(job);
  session.setModel(choice);
  const paths = resolveHarnessPaths(environment);
  const validateMcpUrl = async (url: string) => new URL(url);
  const task: JobServer = new JobServer({
    session,
    models: await providerModels(origin, 100_000),
    send: (frame) => app.receiveLine(JSON.stringify(frame)),
    equipper: async (questions) =>
      createEquipper({ jobId: job.jobId, folder, paths, environment, validateMcpUrl }, questions),
  });
  const app = new AppSide((line) => void task.receive(line));
  await task.announce();
  expect((await app.ask("Hi")).at(-1)).toBe("assistant: Well.");
  for (const tool of ["read", "show_page", "bash"]) expect(asked[0]).toContain(`"name":"${tool}"`);
  await task.close();
});
