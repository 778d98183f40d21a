/*
 * Checks the verdict on a server from its answer to a probe: "public", "sign-in", or an error
 * saying why it is no MCP server. A full test server covers the first two, fixed replies cover the
 * doubtful cases, and raw socket output covers answers that are not usable HTTP. Most tests pass
 * their own address check, because the default one refuses plain http.
 */
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { expect, test } from "vitest";
import { probeMcpServer } from "./probe.ts";
import { admitServers, startMcpServer } from "./testing/mcp-server.ts";
import { startRoutes, type TestReply } from "./testing/test-routes.ts";

test("detects whether a server asks for a sign-in", async () => {
  const server = await startMcpServer();
  const validate = admitServers(server);
  expect(await probeMcpServer(server.url, validate)).toBe("public");
  server.settings.needsSignIn = true;
  expect(await probeMcpServer(server.url, validate)).toBe("sign-in");
});

/**
 * The odd capitals and the charset show that the media type is recognised regardless of case and
 * parameters.
 */
const eventStream = { headers: { "content-type": "Text/Event-Stream; charset=utf-8" } };

test.each<[string, TestReply, string]>([
  ["an event stream", { ...eventStream, text: "" }, "public"],
  ["a refusal", { status: 403 }, "sign-in"],
  ["other JSON", { json: { jsonrpc: "2.0", id: 1, result: {} } }, "answered HTTP 200 to an MCP"],
  [
    "broken JSON",
    { headers: { "content-type": "application/json" }, text: "{" },
    "answered HTTP 200 to an MCP request, so it is not an MCP server",
  ],
  [
    "JSON without end",
    { headers: { "content-type": "application/json" }, text: " ".repeat(2 ** 21) },
    "the server's answer is too long",
  ],
  ["a web page", { text: "<html>" }, "answered HTTP 200 to an MCP"],
  ["an event stream of a failure", { ...eventStream, status: 500 }, "answered HTTP 500"],
])("judges a server that answers with %s", async (_name, reply, verdict) => {
  const { origin } = await startRoutes({ "POST /": () => reply });
  // Turns a rejection into its message, so that verdicts and failures can share one table.
  const outcome = probeMcpServer(`${origin}/`, async (url) => new URL(url)).catch(
    (error) => error.message,
  );
  expect(await outcome).toContain(verdict);
});

test.each([
  ["999 Odd\r\ncontent-length: 0", 999],
  ["200 O\x01K\r\ncontent-length: 0", 200],
  ["101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: websocket", 101],
  ["101 Switching Protocols", 101],
])("refuses a server whose answer starts with %j", async (head, status) => {
  // Writes to the socket directly, since Node's response methods reject a control character in a
  // reason phrase. A `Response` can hold neither that character nor a status outside 200 to 599,
  // such as 999 or 101.
  const { origin } = await startTestServer(({ socket }) =>
    socket.write(`HTTP/1.1 ${head}\r\n\r\n`),
  );
  await expect(probeMcpServer(`${origin}/`, async (url) => new URL(url))).rejects.toThrow(
    `answered HTTP ${status} to an MCP request, so it is not an MCP server`,
  );
});

test("refuses an address on this machine by default", async () => {
  const { origin, requests } = await startMcpServer();
  await expect(probeMcpServer(`${origin}/mcp`)).rejects.toThrow("must use https:");
  // No request arrived, so the address was refused before anything was sent.
  expect(requests).toEqual([]);
});
