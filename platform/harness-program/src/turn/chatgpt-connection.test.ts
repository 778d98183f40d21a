/*
 * Checks that a job doesn't send a request over a WebSocket from before a pause between turns or
 * before a question to the person. The local server stands in for the model API and answers just
 * one request on each connection, so a job that used an old connection again would wait for a
 * reply that never comes. Replies carry the number of connections so far, which lets the tests
 * tell from the transcript which connection answered. `start` joins a job to an app side in
 * memory, so only the model is reached over the network.
 */
import { createHash } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { fauxAssistantMessage, fauxToolCall } from "@earendil-works/pi-ai";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { JobServer } from "../job-server.ts";
import { SessionStore } from "../session/session-store.ts";
import { AppSide } from "../testing/app-side.ts";
import { modelApiAt } from "../testing/model-apis.ts";
import { providerModels } from "../testing/provider-models.ts";
import { askTool } from "../tools/ask-tool.ts";

/** A message from the server to the client, as the protocol frames it. */
function frameOf(text: string): Buffer {
  // A payload under 126 bytes has its length in the second byte. A longer one has 126 there and
  // its length in the next two bytes, high byte first: 300 bytes give 1 and 44. This form holds up
  // to 65,535 bytes.
  const payload = Buffer.from(text);
  const head = Buffer.from([0x81, 126, payload.length >> 8, payload.length & 0xff]);
  return Buffer.concat([
    payload.length < 126 ? Buffer.from([0x81, payload.length]) : head,
    payload,
  ]);
}

/** Answers the first request on each connection, and no other, like one that was lost in a sleep. */
async function startForgetfulServer(firstReply = fauxAssistantMessage("Reply 1.")) {
  const connections: Socket[] = [];
  const server = createServer().listen(0, "127.0.0.1");
  server.on("upgrade", ({ headers }, socket: Socket) => {
    connections.push(socket);
    // The handshake of the WebSocket standard: the client takes the connection only if it gets
    // back the hash of its own key joined with this fixed text.
    const key = `${headers["sec-websocket-key"]}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`;
    const accept = createHash("sha1").update(key).digest("base64");
    socket.write(
      `HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accept}\r\n\r\n`,
    );
    // Without a listener, an error on the socket would be thrown and fail the run.
    socket.on("error", () => {});
    // `once` is what makes the server forgetful: later data on the same connection gets no reply.
    socket.once("data", () => {
      const count = connections.length;
      const reply = count === 1 ? firstReply : fauxAssistantMessage(`Reply ${count}.`);
      const usage = { input: 1, output: 1 };
      for (const { data } of modelApiAt("/responses")!.piecesOf(reply, usage, "gpt-6-sol")) {
        // A WebSocket message carries the bare event, without the `data: ` that stands before it
        // in a stream over HTTP.
        socket.write(frameOf(data.slice(data.indexOf("data: ") + 6).trim()));
      }
    });
  });
  onTestFinished(() => {
    // Closing the server doesn't end connections that were upgraded, so they are destroyed here.
    for (const socket of connections) socket.destroy();
    server.close();
  });
  await new Promise((resolve) => server.once("listening", resolve));
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, connections };
}

async function start(url: string) {
  const session = new SessionStore(temporaryFolder()).create({
    ...{ jobId: "job-1", workdir: "/w", title: "Read", createdAt: 1 },
  });
  session.setModel({ provider: "openai-codex", modelId: "gpt-6-sol" });
  const task: JobServer = new JobServer({
    session,
    models: await providerModels(url, 100_000, "auto"),
    send: (frame) => app.receiveLine(JSON.stringify(frame)),
    equipper: async (questions) => ({
      equip: async () => ({ systemPrompt: "You help.", tools: [askTool(questions)] }),
    }),
  });
  // `send` above uses `app`, so this must be set before `announce` sends the first frame.
  const app = new AppSide((line) => void task.receive(line));
  await task.announce();
  return app;
}

test("no turn relies on a connection of an earlier one, which may have been lost meanwhile", async () => {
  const { url, connections } = await startForgetfulServer();
  const app = await start(url);
  expect((await app.ask("Hi")).at(-1)).toBe("assistant: Reply 1.");
  expect((await app.ask("And now?")).at(-1)).toBe("assistant: Reply 2.");
  expect(connections).toHaveLength(2);
});

test("no answer to a question relies on the connection from before it", async () => {
  const question = fauxToolCall("ask", { question: "Which one?", options: ["A", "B"] });
  const { url } = await startForgetfulServer(
    fauxAssistantMessage([question], { stopReason: "toolUse" }),
  );
  const app = await start(url);
  await app.request({ type: "prompt", text: "Hi" });
  const { id } = await app.until(() => app.chat.pendingRequest);
  // Lets ten minutes pass for code that asks `Date.now`, while timers run on as usual.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 10 * 60_000);
  onTestFinished(() => void vi.restoreAllMocks());
  await app.request({ type: "answer", promptId: id, answer: { value: "B" } });
  await app.until(() => app.chat.state === "idle");
  expect(app.transcript.at(-1)).toBe("assistant: Reply 2.");
});
