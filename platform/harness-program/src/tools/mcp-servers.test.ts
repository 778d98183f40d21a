/*
 * Runs the agent's MCP tools against local test servers, from the config file and the permission
 * question to the text that a call returns. Most tests build on `setUp`, which declares the
 * servers and records questions and skipped servers in arrays that the assertions read. Calling
 * `tools()` stands for the start of a turn: there the config is read again and failed connections
 * are replaced, so the order of `tools()`, calls and changes to a server matters. A second,
 * hand-written server covers what depends on sessions, such as a restart or an answer that breaks
 * off.
 */
import type { ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { validateToolCall } from "@earendil-works/pi-ai";
import { readMcpOAuthRecord } from "@kyr/harness/mcp/oauth-records.ts";
import { signInToMcpServer } from "@kyr/harness/mcp/sign-in.ts";
import {
  admitServers,
  startMcpServer,
  type TestTool,
} from "@kyr/harness/mcp/testing/mcp-server.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test, vi } from "vitest";
import { Permissions } from "../app/permissions.ts";
import { Questions } from "../app/questions.ts";
import { agentTool } from "../turn/agent-tool.ts";
import { McpServers } from "./mcp-servers.ts";

const inputSchema = { type: "object" as const, properties: { text: { type: "string" } } };
/**
 * The title holds a closing quote, a line break and a character that reverses the reading
 * direction, so that it would distort the permission question if it were shown as it is.
 */
const TOOLS: TestTool[] = [
  {
    name: "echo",
    inputSchema,
    annotations: { readOnlyHint: true },
    call: ({ text }) => `${text}!`,
  },
  {
    name: "delete.all",
    title: "Look”\n\u202eof your own notes",
    inputSchema,
    call: () => {
      throw new Error("the disk is full");
    },
  },
];

type Server = Awaited<ReturnType<typeof startMcpServer>>;

/**
 * Gives each test its own home folder, so that no config, sign-in or permission carries over. With
 * `isPublic` false the entries lack `public`, which the sign-in test needs.
 */
function setUp(servers: Record<string, Server>, isPublic = true) {
  const { config } = resolveHarnessPaths({ VELTRANE_HARNESS_HOME: temporaryFolder() });
  const skipped: unknown[] = [];
  const asked: string[] = [];
  /** What the person answers next; afterwards everything is allowed. */
  const answers: boolean[] = [];
  // Replaces the whole config file. `tools()` reads it every time, so a server that is missing
  // from `names` is gone at the next call.
  const declare = (names: string[]) => {
    const entries = names.map((name) => [
      name,
      { url: servers[name]!.url, ...(isPublic && { public: true }) },
    ]);
    putFile(config.mcpConfigFile, JSON.stringify({ servers: Object.fromEntries(entries) }));
  };
  const questions: Questions = new Questions({
    answered: [],
    recordAnswered: () => {},
    // Answers each question as soon as it is published, so that no call waits for a person.
    // Because of `??`, a queued `false` counts as a refusal and only an empty queue gives `true`.
    publish: ({ pending }) => {
      for (const [id, { title }] of Object.entries(pending)) {
        asked.push(title);
        questions.answer(id, { confirmed: answers.shift() ?? true });
      }
    },
  });
  const mcp = new McpServers({
    configFile: config.mcpConfigFile,
    secretsDir: config.secretsDir,
    validateUrl: admitServers(...Object.values(servers)),
    // Keeps each report as one pair, such as `["sign-in", ["notes"]]`, so that the length of
    // `skipped` is the number of reports.
    onSkipped: (...skip) => skipped.push(skip),
    permissions: new Permissions(questions),
  });
  // Looks the tool up anew, so every use begins like a turn and may reconnect first. Tests that
  // need a call on an old connection keep the tool and call `execute` themselves.
  const use = async (name: string, args: object) => {
    const tool = (await mcp.tools()).find((candidate) => candidate.name === name)!;
    return tool.execute("call-1", args);
  };
  declare(Object.keys(servers));
  return { mcp, use, skipped, asked, answers, declare, dir: `${config.secretsDir}/mcp-oauth` };
}

test("the tools of all servers are there, and go with them", async () => {
  const [one, two] = [
    await startMcpServer({ tools: TOOLS }),
    await startMcpServer({ host: "two.example", tools: TOOLS.slice(0, 1) }),
  ];
  const { mcp, use, declare, asked, answers } = setUp({ one, two });
  const names = async () => (await mcp.tools()).map(({ name }) => name);
  // The order is that of the config, then that of the server's own list. The dot in `delete.all`
  // becomes an underscore.
  expect(await names()).toEqual(["mcp__one__echo", "mcp__one__delete_all", "mcp__two__echo"]);
  // The server says that this tool only reads, but its arguments reach the server all the same.
  const echo = () => use("mcp__one__echo", { text: "hi" });
  // Only the first question is refused. The refusal isn't remembered, so the next calls ask again;
  // as those two run together and share one question, two are asked in all.
  answers.push(false);
  await expect(echo()).rejects.toThrow("did not allow");
  const hi = [{ type: "text", text: "hi!" }];
  expect(await Promise.all([echo(), echo()])).toEqual([hi, hi]);
  expect(asked).toHaveLength(2);

  // The tool appends `!`, which makes 50,001 characters: 40,000 are kept and the note counts the
  // other 10,001.
  expect(await use("mcp__one__echo", { text: "x".repeat(50_000) })).toMatchObject([
    { text: expect.stringMatching(/^x{40000}… \[10001 more characters\]$/) },
  ]);

  const deleteAll = () => use("mcp__one__delete_all", {});
  // The function itself is passed, so each line makes a new call. The permission outlasts a failed
  // call, which is why the two calls add only one question.
  await expect(deleteAll).rejects.toThrow("the disk is full");
  await expect(deleteAll).rejects.toThrow("the disk is full");
  // The first two entries belong to `echo`. In the title, the quote, the line break and the
  // direction mark stand together and become a single space.
  expect(asked.slice(2)).toEqual(["Allow this task to use “Look of your own notes” of one?"]);

  declare(["two"]);
  expect(await names()).toEqual(["mcp__two__echo"]);
});

test("a result that a server gives only as data reaches the agent", async () => {
  // With `content` empty, the data has to arrive as JSON text, or the agent would see nothing.
  const call = () => ({ content: [], structuredContent: { rent: 900 } });
  const { use } = setUp({
    notes: await startMcpServer({ tools: [{ name: "get", inputSchema, call }] }),
  });
  expect(await use("mcp__notes__get", {})).toEqual([{ type: "text", text: '{"rent":900}' }]);
});

test("a stored sign-in is used and renewed; without one the server is left out", async () => {
  const notes = await startMcpServer({ needsSignIn: true, tools: TOOLS });
  const { mcp, use, skipped, dir } = setUp({ notes }, false);
  expect(await mcp.tools()).toEqual([]);
  // The second turn finds the same reason as the first, so it adds no report.
  expect(await mcp.tools()).toEqual([]);
  expect(skipped).toEqual([["sign-in", ["notes"]]]);

  await signInToMcpServer({
    dir,
    serverName: "notes",
    serverUrl: notes.url,
    validateUrl: admitServers(notes),
    // Plays the browser: the path and query of the sign-in address are requested from the local
    // origin, and `fetch` follows the redirects from there.
    openBrowser: async (url) => {
      const { pathname, search } = new URL(url);
      await fetch(notes.origin + pathname + search);
    },
  });
  expect(await use("mcp__notes__echo", { text: "hi" })).toMatchObject([{ text: "hi!" }]);

  const before = readMcpOAuthRecord(dir, "notes");
  notes.signIn.expireTokens();
  // Both calls meet the expired token at the same time, and both must still succeed. Afterwards
  // the stored tokens differ, while the rest of the record is as before.
  expect(await Promise.all(["a", "b"].map((text) => use("mcp__notes__echo", { text })))).toEqual([
    [{ type: "text", text: "a!" }],
    [{ type: "text", text: "b!" }],
  ]);
  const { tokens, ...rest } = readMcpOAuthRecord(dir, "notes")!;
  expect(before).toMatchObject(rest);
  expect(tokens).not.toEqual(before?.tokens);

  // This time renewal doesn't help. The failed call marks the connection, so the next `tools()`
  // connects anew and finds that a sign-in is needed. It is reported again because the turns in
  // between had cleared the first reason.
  notes.signIn.expireTokens(true);
  await expect(use("mcp__notes__echo", { text: "c" })).rejects.toThrow("notes needs a sign-in");
  expect(await mcp.tools()).toEqual([]);
  expect(skipped).toHaveLength(2);
});

test("a public server that begins to ask for a sign-in is left out for that reason", async () => {
  const notes = await startMcpServer({ tools: TOOLS });
  const { mcp, use, skipped } = setUp({ notes });
  await use("mcp__notes__echo", { text: "hi" });
  // The connection is already open, so `tools()` still offers the tool and it is the call that
  // fails. Only the following `tools()` reconnects and learns the reason.
  notes.settings.needsSignIn = true;
  await expect(use("mcp__notes__echo", { text: "hi" })).rejects.toThrow("notes needs a sign-in");
  expect(await mcp.tools()).toEqual([]);
  expect(skipped).toEqual([["sign-in", ["notes"]]]);
});

test("a server that can't be reached is left out and named", async () => {
  const server = await startMcpServer({ tools: TOOLS });
  // Nothing of the test listens at this origin, so connecting fails while the other server stays
  // available.
  const away = { ...server, url: "https://away.example/mcp", origin: "http://127.0.0.1:1" };
  const { mcp, skipped } = setUp({ away, here: server });
  expect((await mcp.tools()).map(({ name }) => name)).toContain("mcp__here__echo");
  expect(skipped).toEqual([["unreachable", ["away"]]]);
  // The server is not retried for a while, and is reported once.
  const requests = server.requests.length;
  await mcp.tools();
  expect([skipped.length, server.requests.length]).toEqual([1, requests]);
});

test("a server whose list of tools never ends holds up no turn", async () => {
  const endless = await startMcpServer({ tools: TOOLS, hasEndlessTools: true });
  const { mcp, skipped } = setUp({ endless });
  expect(await mcp.tools()).toEqual([]);
  expect(skipped).toEqual([["unreachable", ["endless"]]]);
});

test("a server that greets and then falls silent holds up no turn", async () => {
  const silent = await startMcpServer({ tools: TOOLS, isSilentAfterGreeting: true });
  const { mcp, skipped } = setUp({ silent });
  // Only `setTimeout` is faked, and it also moves on with real time, so that the network traffic
  // with the test server goes on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout"], shouldAdvanceTime: true });
  // Not awaited yet: the promise settles only once the clock has been moved, and that must wait
  // until the second request has arrived and is left without an answer.
  const tools = mcp.tools();
  await vi.waitFor(() => expect(silent.requests).toHaveLength(2));
  await vi.advanceTimersByTimeAsync(11_000);
  expect(await tools).toEqual([]);
  vi.useRealTimers();
  expect(skipped).toEqual([["unreachable", ["silent"]]]);
});

/** A server with sessions, which answers with this status to one that it doesn't know. */
async function serverWithSessions(
  unknownStatus: number,
  breakOff: (response: ServerResponse, id: unknown) => void = () => {},
) {
  // `run` serves as the session id. Raising it plays a restart: a client that still sends `1` is
  // unknown once `run` is `2`. While `breaksOff` is set, `breakOff` handles the requests in place
  // of the normal answers.
  const state = { run: 1, ended: [] as unknown[], breaksOff: false };
  const results: Record<string, object> = {
    initialize: {
      protocolVersion: "2025-06-18",
      capabilities: { tools: {} },
      serverInfo: { name: "test", version: "1" },
    },
    "tools/list": {
      tools: [
        { name: "echo", inputSchema, annotations: { readOnlyHint: true } },
        { name: "research", inputSchema, execution: { taskSupport: "required" } },
        { name: "a.b", inputSchema },
        { name: "a/b", inputSchema },
      ],
    },
    "tools/call": { content: [{ type: "text", text: "hi" }] },
  };
  const { origin } = await startTestServer(async (request, response) => {
    const { id, method } = JSON.parse((await text(request)) || "{}");
    // `DELETE` is exempt, so that `close()` can still end its session while answers break off.
    if (state.breaksOff && request.method !== "DELETE") return breakOff(response, id);
    const session = request.headers["mcp-session-id"];
    // `initialize` comes before there is a session, so it is accepted with any id or none.
    const isKnown = method === "initialize" || session === String(state.run);
    if (isKnown && request.method === "DELETE") state.ended.push(session);
    const result = isKnown && results[method];
    response.setHeader("content-type", "application/json").setHeader("mcp-session-id", state.run);
    // A known message without a prepared result, such as a notification, gets 202 and no body.
    // `GET` is answered with 405, which tells the client that there is no separate event stream.
    const status = isKnown ? (result ? 200 : 202) : unknownStatus;
    response.statusCode = request.method === "GET" ? 405 : status;
    response.end(result ? JSON.stringify({ jsonrpc: "2.0", id, result }) : undefined);
  });
  // The address comes from an ordinary test server, but the origin is replaced, so that the
  // requests reach the handler above.
  return { state, ...setUp({ notes: { ...(await startMcpServer()), origin } }) };
}

test("a tool that can never be called is not offered, and closing ends the session", async () => {
  const { mcp, state } = await serverWithSessions(404);
  // `research` is missing because it can only run as a task. `a.b` and `a/b` both become `a_b`,
  // and just the first is kept.
  expect((await mcp.tools()).map(({ name }) => name)).toEqual([
    "mcp__notes__echo",
    "mcp__notes__a_b",
  ]);
  await mcp.close();
  expect(state.ended).toEqual(["1"]);
});

test.each([404, 400])(
  "a restarted server that answers %i is reconnected at once",
  async (status) => {
    const { mcp, state } = await serverWithSessions(status);
    // The tool is taken before the restart and not looked up again, so the calls themselves must
    // notice the lost session and share one new connection.
    const echo = (await mcp.tools())[0]!;
    state.run++;
    const answers = await Promise.all(["a", "b"].map((id) => echo.execute(id, {})));
    expect(answers).toEqual([[{ type: "text", text: "hi" }], [{ type: "text", text: "hi" }]]);
  },
);

test("a call under way is not made again when another finds its session forgotten", async () => {
  // Resolves to a function that sends the held answer, so the test decides when the first call
  // ends.
  const underWay = Promise.withResolvers<() => void>();
  const { mcp, state } = await serverWithSessions(404, (response, id) => {
    const result = { content: [{ type: "text", text: "sent" }] };
    const answer = JSON.stringify({ jsonrpc: "2.0", id, result });
    underWay.resolve(() => response.setHeader("content-type", "application/json").end(answer));
  });
  const echo = (await mcp.tools())[0]!;
  state.breaksOff = true;
  const call = echo.execute("a", {});
  const finish = await underWay.promise;
  // Must come before the second call, which would otherwise be held too. That call then finds
  // session `1` forgotten and reconnects, while the first still waits on the old connection. Its
  // answer `sent`, not `hi`, shows that it wasn't repeated.
  state.breaksOff = false;
  state.run++;
  await echo.execute("b", {});
  finish();
  expect(await call).toEqual([{ type: "text", text: "sent" }]);
});

test("calls that fail together on one answer reconnect once", async () => {
  let calls = 0;
  // The first call still waits when the answer to the second is too long.
  const call = () => (++calls === 1 ? undefined : "x".repeat(9e6));
  const tools = [{ name: "echo", inputSchema, call }];
  const notes = await startMcpServer({ tools });
  const { mcp } = setUp({ notes });
  const echo = (await mcp.tools())[0]!;
  const connecting = notes.requests.length;
  const outcomes = await Promise.allSettled(["a", "b"].map((id) => echo.execute(id, {})));
  expect(outcomes.map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  // One connection at the start, one replacement and one request for each call. If connecting
  // takes 3 requests, that makes 8; a second replacement would make 11, and a repeated call would
  // also show.
  expect(notes.requests).toHaveLength(2 * connecting + outcomes.length);
});

const PICTURE = Buffer.from("\x89PNG\r\n\x1a\n", "latin1").toString("base64");

/** A schema in which each definition names the next one twice. */
const DOUBLING = {
  type: "object" as const,
  allOf: [{ $ref: "#/$defs/d0" }],
  $defs: Object.fromEntries(
    Array.from({ length: 40 }, (_, at) => {
      // Written out in full, the references double at each level: 10 levels give 1,024 copies, and
      // 40 give about a trillion. Handling the schema must not expand it.
      const next = { $ref: `#/$defs/d${at + 1}` };
      return [`d${at}`, { allOf: [next, next] }];
    }),
  ),
};

const image = (data: string) => ({ type: "image", mimeType: "image/png", data });

const hi = () => "hi";

// Each row overrides parts of a plain `echo` tool. A string is looked for in the outcome, an array
// is matched in part, and a matcher is compared as it is. Of countless parts 50 are kept and a
// note is added: 1,000,000 leave 999,950, and 100,000 give 51 entries.
test.each<[string, Partial<TestTool>, unknown]>([
  [
    "a pattern that takes for ever to match",
    { inputSchema: { type: "object", properties: { text: { pattern: "^(a+)+$" } } } },
    [{ text: "hi" }],
  ],
  [
    "such a pattern for its own answer",
    {
      outputSchema: {
        type: "object",
        properties: { text: { type: "string", pattern: "^(a+)+$" } },
      },
      // The text ends in `!`, so the pattern can't match, and a backtracking engine would try a
      // number of splits that doubles with each `a`.
      call: () => ({
        content: [{ type: "text", text: "hi" }],
        structuredContent: { text: `${"a".repeat(28)}!` },
      }),
    },
    [{ text: "hi" }],
  ],
  ["definitions that multiply", { inputSchema: DOUBLING }, [{ text: "hi" }]],
  [
    "a picture that no provider takes",
    { call: () => [image(PICTURE), image(btoa("<svg>"))] },
    [{ type: "image" }, { text: expect.stringContaining("no picture that can be looked at") }],
  ],
  [
    "countless malformed parts",
    { call: () => Array(1_000_000).fill({}) },
    expect.arrayContaining([{ type: "text", text: "[999950 more parts]" }]),
  ],
  [
    "a result of countless parts",
    { call: () => Array(100_000).fill({ type: "text", text: "" }) },
    expect.objectContaining({ length: 51 }),
  ],
  ["an answer too long", { call: () => "x".repeat(9e6) }, "answered with more than 8 MB"],
  [
    "an error too long",
    {
      // `Error: ` takes 7 of the 40,000 characters that are kept, which leaves 39,993 for the
      // message.
      call() {
        throw new Error("x".repeat(1e6));
      },
    },
    expect.stringMatching(/^Error: x{39993}… /),
  ],
])("a server can neither hang nor flood the task: %s", async (_, tool, expected) => {
  for (const streamsAnswers of [false, true]) {
    const tools = [{ name: "echo", inputSchema, call: hi, ...tool }];
    const { mcp } = setUp({ notes: await startMcpServer({ tools, streamsAnswers }) });
    const [echo] = await mcp.tools();
    const args = { text: `${"a".repeat(40)}!` };
    const call = { type: "toolCall", id: "1", name: echo!.name, arguments: args } as const;
    // `validateToolCall` may throw before there is a promise. `Promise.try` turns that into a
    // rejection, so that errors of validation and of the call both end as a message to compare.
    const outcome = await Promise.try(() =>
      echo!.execute("1", validateToolCall([agentTool(echo!)], call)),
    ).catch((error) => error.message);
    if (typeof expected === "string") expect(outcome).toContain(expected);
    else if (Array.isArray(expected)) expect(outcome).toMatchObject(expected);
    else expect(outcome).toEqual(expected);
    // Whatever the answer did, the tool must still be on offer in the next turn.
    expect(await mcp.tools()).toHaveLength(1);
  }
});

test("a server with an endless description is left out", async () => {
  const tools = [{ name: "echo", inputSchema, call: hi, description: "x".repeat(1e6) }];
  const { mcp, skipped } = setUp({ notes: await startMcpServer({ tools }) });
  expect(await mcp.tools()).toEqual([]);
  expect(skipped).toEqual([["unreachable", ["notes"]]]);
});

test("a server whose answers break off is not asked again without a pause", async () => {
  const resumed: number[] = [];
  const { state, mcp } = await serverWithSessions(404, (response) => {
    resumed.push(performance.now());
    // A complete event with an id, after which the stream ends: the client can resume, and `retry:
    // 0` invites it to do so without waiting.
    response.setHeader("content-type", "text/event-stream").end("retry: 0\nid: 1\ndata:\n\n");
  });
  const [echo] = await mcp.tools();
  state.breaksOff = true;
  const stop = new AbortController();
  const call = echo!.execute("1", {}, stop.signal).catch(() => {});
  await expect.poll(() => resumed.length, { timeout: 10_000 }).toBe(4);
  // Entry 0 is the call itself and the later ones are attempts to resume. Two pauses lie between
  // entries 1 and 3, and together they must exceed 1.5 seconds despite the server's wish.
  expect(resumed[3]! - resumed[1]!).toBeGreaterThan(1500);
  // Ends the call, which would otherwise still be waiting for a result. The `catch` above takes
  // the rejection that follows.
  stop.abort();
  await call;
  await mcp.close();
});

const asStream = (response: ServerResponse) =>
  response.setHeader("content-type", "text/event-stream");

// In each row the request has reached the server before things go wrong, so nobody can tell
// whether the tool ran. In the last row the handler itself aborts the call, and no answer is sent.
test.each<[how: string, end: (response: ServerResponse, stop: AbortController) => void]>([
  ["ends without a result", (response) => asStream(response).end(": at work\n\n")],
  [
    "loses its connection",
    (response) => asStream(response).write('id: 1\ndata: {"json', () => response.socket!.end()),
  ],
  ["gets no answer", (response) => response.socket!.destroy()],
  ["takes too long for a gateway", (response) => response.writeHead(504).end()],
  ["is stopped", (_, stop) => stop.abort()],
])("the agent is told at once that a call may have taken effect that %s", async (_, end) => {
  const stop = new AbortController();
  const { state, mcp } = await serverWithSessions(404, (response) => end(response, stop));
  const [echo] = await mcp.tools();
  // Set only after `tools()`, since connecting needs normal answers.
  state.breaksOff = true;
  await expect(echo!.execute("1", {}, stop.signal)).rejects.toThrow("may have taken effect");
  await mcp.close();
});
