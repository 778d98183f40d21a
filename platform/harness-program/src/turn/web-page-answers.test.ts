import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { JobServer } from "../job-server.ts";
import { SessionStore } from "../session/session-store.ts";
import { AppSide } from "../testing/app-side.ts";
import { PROVIDER_MODELS, providerModels } from "../testing/provider-models.ts";

test.each(PROVIDER_MODELS)(
  "a web page in place of a reply of $provider $modelId is called so, and not asked for again",
  async (choice) => {
    let requests = 0;
    const { origin } = await startTestServer((_, response) => {
      requests++;
      response.writeHead(200, { "content-type": "text/html; charset=utf-8" });
      response.end("<html><head><title>Sign in to the hotel's network</title></head></html>");
    });
    const server: JobServer = new JobServer({
      session: new SessionStore(temporaryFolder()).create({
        jobId: "job-1",
        workdir: "/w",
        title: "T",
        createdAt: 1,
      }),
      models: await providerModels(origin, 100_000),
      send: (frame) => app.receiveLine(JSON.stringify(frame)),
      equipper: async () => ({ equip: async () => ({ systemPrompt: "You help.", tools: [] }) }),
    });
    const app = new AppSide((line) => void server.receive(line));
    await server.announce();
    await app.request({ type: "set_model", ...choice });
    expect((await app.ask("Hi")).at(-1)).toMatch(/^error: A web page came in place of/);
    expect(requests).toBe(1);
  },
);
