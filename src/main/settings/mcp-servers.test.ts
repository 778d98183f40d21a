/*
 * Tests the MCP server service against two running test servers, with its list and sign-in records
 * in a temporary home folder. Each test starts from `startServers`, drives the service, and then
 * often checks the list file or the stored sign-in as well as the service's answer. The browser
 * and the address check are mocks that a test can replace for one call, which lets it cancel a
 * sign-in or change the list while a connect is still under way.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { mcpOAuthDir, readMcpOAuthRecord } from "@kyr/harness/mcp/oauth-records.ts";
import { admitServers, startMcpServer } from "@kyr/harness/mcp/testing/mcp-server.ts";
import { atomicWrite } from "@kyr/node-kit/atomic-write.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test, vi } from "vitest";
import {
  createMcpServersService,
  type McpServersOptions,
  reportSkippedMcpServers,
} from "./mcp-servers.ts";

// With `spy`, the real function still runs and writes files, but one test can make a single write
// fail.
vi.mock("@kyr/node-kit/atomic-write.ts", { spy: true });

/** A service with a public server "notes" and a server "mail" that asks for a sign-in. */
async function startServers(changes: Partial<McpServersOptions> = {}) {
  const notes = await startMcpServer({ host: "notes.example" });
  const mail = await startMcpServer({ host: "mail.example", needsSignIn: true });
  const env = { VELTRANE_HARNESS_HOME: join(temporaryFolder(), "home") };
  const { mcpConfigFile: file, secretsDir } = resolveHarnessPaths(env).config;
  // Fetching the address takes the place of a person approving the sign-in, so the flow completes
  // by itself.
  const openBrowser = vi.fn((url: string): unknown => fetch(url));
  const validateUrl = vi.fn(admitServers(notes, mail));
  // `changes` comes last, so that a test can override any of the options before it.
  const service = createMcpServersService({ env, openBrowser, validateUrl, ...changes });
  const writeList = (text: string) => {
    putFile(file, text);
  };
  return {
    notes,
    mail,
    service,
    openBrowser,
    validateUrl,
    file,
    writeList,
    // Reads the file and not the service, so a test sees what was really stored.
    readList: () => JSON.parse(readFileSync(file, "utf8")).servers,
    // Gives undefined when there is no record. Comparing ids tells a sign-in that was kept from a
    // new one to the same server.
    signInIdOf: (name: string) => readMcpOAuthRecord(mcpOAuthDir(secretsDir), name)?.signInId,
  };
}

test("connects public servers at once and others after a sign-in", async () => {
  const { notes, mail, service, openBrowser, file } = await startServers();
  // No list file exists yet, and that counts as an empty list, not as an error.
  expect(await service.list()).toEqual({ servers: [] });
  await service.connect("notes", notes.url);
  expect(openBrowser).not.toHaveBeenCalled();
  await service.connect("mail", mail.url);
  expect(openBrowser).toHaveBeenCalledOnce();
  // `public` is written only when it is true, so the entry for "mail" holds nothing but its
  // address.
  const servers = { notes: { url: notes.url, public: true }, mail: { url: mail.url } };
  expect(readFileSync(file, "utf8")).toBe(`${JSON.stringify({ servers }, null, 2)}\n`);
  expect(await service.list()).toEqual({
    servers: [
      { name: "notes", url: notes.url, public: true, signedIn: false },
      { name: "mail", url: mail.url, public: false, signedIn: true },
    ],
  });

  await service.signOut("mail");
  expect((await service.list()).servers[1]?.signedIn).toBe(false);
  await service.signIn("mail");
  expect((await service.list()).servers[1]?.signedIn).toBe(true);
  // Every ordinary object inherits a `constructor` key, so a careless lookup by name would find a
  // server here.
  await expect(service.signIn("constructor")).rejects.toThrow(
    '"constructor" is not a declared MCP server.',
  );
});

test("lists a public server as asking for a sign-in once the person has signed in", async () => {
  const { mail, service, readList } = await startServers();
  // The list wrongly calls "mail" public. Signing in corrects that, and the flag is gone from the
  // file.
  await service.setUserServers({ mail: { url: mail.url, public: true } });
  await service.signIn("mail");
  expect(readList()).toEqual({ mail: { url: mail.url } });
});

test("ends a connect that is cancelled or gets no answer, and lists nothing", async () => {
  const { service, validateUrl, mail, openBrowser } = await startServers();
  // The address check runs in the middle of a connect, so signing out here cancels it before the
  // browser opens. The usual answer is still returned, so only the cancelling can make the connect
  // fail.
  validateUrl.mockImplementationOnce(async (url) => {
    await service.signOut("mail");
    return admitServers(mail)(url);
  });
  const cancelled = 'Could not connect to "mail": the connect was cancelled';
  await expect(service.connect("mail", mail.url)).rejects.toThrow(cancelled);

  // This time the cancelling comes once the browser is opened, and the error speaks of the sign-in
  // instead of the connect.
  openBrowser.mockImplementationOnce(() => service.signOut("mail"));
  await expect(service.connect("mail", mail.url)).rejects.toThrow(
    'Could not sign in to "mail": the sign-in was cancelled',
  );

  const timeout = vi.spyOn(AbortSignal, "timeout");
  // A signal that has already aborted makes the time limit pass at once, without a wait of 15
  // seconds.
  timeout.mockReturnValueOnce(AbortSignal.abort());
  await expect(service.connect("mail", mail.url)).rejects.toThrow(
    'Could not connect to "mail": mail.example did not answer within 15 s',
  );
  expect(timeout).toHaveBeenCalledWith(15_000);
  expect(await service.list()).toEqual({ servers: [] });
});

test("refuses addresses on this machine before anything is sent", async () => {
  const { service, validateUrl } = await startServers();
  // The prefix is the one that checking the list gives, so `connect` too must check the new entry
  // before it contacts the server.
  const refusal = /^Could not save the servers: server "mail": mcp: "localhost" is a loopback/;
  const server = { url: "https://localhost/" };
  await expect(service.connect("mail", server.url)).rejects.toThrow(refusal);
  await expect(service.setUserServers({ mail: server })).rejects.toThrow(refusal);
  expect(validateUrl).not.toHaveBeenCalled();
});

test("keeps the sign-ins of servers that stay as they are", async () => {
  const { notes, mail, service, signInIdOf } = await startServers();
  await service.connect("mail", mail.url);
  const signInId = signInIdOf("mail");
  expect(signInId).toBeDefined();
  // "mail" keeps its address while "notes" is added, so its sign-in must be the same one, not a
  // fresh one.
  await service.setUserServers({ notes: { url: notes.url }, mail: { url: mail.url } });
  expect(signInIdOf("mail")).toBe(signInId);
  // Another path on the same host counts as another server, so the old sign-in is dropped.
  await service.setUserServers({ mail: { url: "https://mail.example/other" } });
  expect(signInIdOf("mail")).toBeUndefined();

  await service.connect("mail", mail.url);
  await service.setUserServers({});
  expect(signInIdOf("mail")).toBeUndefined();
});

test("keeps every sign-in when the new list can't be written", async () => {
  const { mail, service, signInIdOf } = await startServers();
  await service.connect("mail", mail.url);
  // Set only after the connect, whose own write has to succeed. A sign-in may be removed only once
  // the new list is stored; otherwise a failed write would leave "mail" listed but signed out.
  vi.mocked(atomicWrite).mockRejectedValueOnce(new Error("the disk is full"));
  await expect(service.setUserServers({})).rejects.toThrow("the disk is full");
  expect(signInIdOf("mail")).toBeDefined();
  await service.setUserServers({});
  expect(signInIdOf("mail")).toBeUndefined();
});

test("leaves a list that it can't read for the person to mend", async () => {
  const { service, file, writeList } = await startServers();
  // This is valid JSON but has no `servers`. Even a call that replaces the whole list must refuse
  // it and leave the text as it was.
  writeList("{}");
  const refusal = `${file}: "servers" must be an object`;
  await expect(service.list()).rejects.toThrow(refusal);
  await expect(service.setUserServers({})).rejects.toThrow(refusal);
  expect(readFileSync(file, "utf8")).toBe("{}");
});

test("ends the sign-in to a server that leaves the list, and does not bring it back", async () => {
  const { mail, service, openBrowser, readList } = await startServers();
  await service.setUserServers({ mail: { url: mail.url, public: true } });
  // The list is emptied while the sign-in is under way. A sign-in that finishes also updates the
  // entry of its server, so without the cancelling "mail" could come back.
  openBrowser.mockImplementationOnce(() => service.setUserServers({}));
  await expect(service.signIn("mail")).rejects.toThrow("the sign-in was cancelled");
  expect(readList()).toEqual({});
});

test("lets a connect go on while the list is changed", async () => {
  const { notes, mail, service, openBrowser, readList, signInIdOf } = await startServers();
  // The list changes before the sign-in is completed. If a connect held up other changes until it
  // ended, the two would wait for each other.
  openBrowser.mockImplementationOnce(async (url) => {
    await service.setUserServers({ notes: { url: notes.url, public: true } });
    await fetch(url);
  });
  await service.connect("mail", mail.url);
  // "notes" survives, so the connect adds its server to the list as it is now, not as it was at
  // the start.
  expect(Object.keys(readList())).toEqual(["notes", "mail"]);
  expect(signInIdOf("mail")).toBeDefined();
});

test("brings the list up to date before it reports which servers were left out", async () => {
  const { notes, mail, service, readList, writeList } = await startServers();
  const declared = {
    notes: { url: notes.url, public: true },
    mail: { url: mail.url, public: true },
  };
  await service.setUserServers(declared);
  const announced: unknown[] = [];
  // Stores the list file's content at the moment of each report, which proves that the file was
  // updated first.
  const report = reportSkippedMcpServers(service, (...told) => announced.push([told, readList()]));
  await report("unreachable", ["mail"]);
  // Only "mail" loses its public flag. "notes" is named too but asks for no sign-in, and "gone" is
  // not declared, so it gets no entry. The report still passes on all three names.
  await report("sign-in", ["mail", "notes", "gone"]);
  expect(announced).toEqual([
    [["unreachable", ["mail"]], declared],
    [["sign-in", ["mail", "notes", "gone"]], { ...declared, mail: { url: mail.url } }],
  ]);

  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  // An array is not a valid `servers` value, so the list can't be updated. The failure is logged,
  // and the third report is announced all the same.
  writeList('{"servers":[]}');
  await report("sign-in", ["mail"]);
  expect(log.mock.lastCall?.[0]).toBe("[mcp] could not mark servers as needing a sign-in");
  expect(announced).toHaveLength(3);
});
