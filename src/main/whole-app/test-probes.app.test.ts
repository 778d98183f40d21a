/*
 * Starts the app with Node's inspector open on a free port and calls test hooks in its main
 * process from outside. Each call opens a WebSocket, sends one expression and reads one reply. The
 * hooks mount a PDF, run a script against it and cover it, while the window shows the effect.
 */
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { leasePdf } from "@kyr/pagewell-viewer/testing/fixtures.ts";
import { freePort } from "@kyr/test-kit/free-port.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { pdfViewer } from "../testing/pdf-viewer-frame.ts";
import { sitDown } from "../testing/person.ts";

/** Evaluates an expression in the Node process whose inspector listens at this port. */
async function evaluateAt(port: number, expression: string): Promise<unknown> {
  // The inspector lists its targets over HTTP, and the first one is used.
  const [target] = await (await fetch(`http://127.0.0.1:${port}/json/list`)).json();
  const socket = new WebSocket(target.webSocketDebuggerUrl);
  await once(socket, "open");
  const params = { expression, awaitPromise: true, returnByValue: true };
  socket.send(JSON.stringify({ id: 1, method: "Runtime.evaluate", params }));
  // This socket carries a single request and turns on no events, so the first message is taken as
  // the reply.
  const [{ data }] = await once(socket, "message");
  socket.close();
  // The outer result belongs to the protocol, and the inner one holds the value.
  const { result, exceptionDetails } = JSON.parse(data).result;
  if (exceptionDetails) throw new Error(exceptionDetails.exception.description);
  return result.value;
}

test("a driver in the main process mounts a document, runs a script in it and covers it", async () => {
  const workspaceRoot = temporaryFolder();
  writeFileSync(join(workspaceRoot, "lease.pdf"), await leasePdf());
  const port = await freePort();
  const person = await sitDown(workspaceRoot, {
    NODE_OPTIONS: `--inspect=127.0.0.1:${port}`,
    KYR_E2E_VIEWER_EVALUATE: "1",
    KYR_E2E_CANVAS: "1",
  });
  await person.signIn();
  // JSON doubles as a JavaScript literal here, so covering is sent as __kyrViewerSetCovered(true).
  const probe = (name: string, argument: unknown) =>
    evaluateAt(port, `${name}(${JSON.stringify(argument)})`);

  await probe("__kyrViewerEvaluateMount", { workspaceRoot, subpath: "lease.pdf" });
  // The function travels as text, and arg arrives as its index.
  const script = { source: "({ instance }, index) => instance.getPageText(index)", arg: 1 };
  expect(await probe("__kyrViewerEvaluateProbe", script)).toContain("Section 2");
  expect(await probe("__kyrCanvasCallerFor", "viewer-evaluate-probe")).toBeTypeOf("string");
  expect(await probe("__kyrCanvasCallerFor", "another job")).toBeNull();

  // The size belongs to the frame element around the viewer's parent frame, not to the viewer's
  // own frame.
  const view = await (await pdfViewer(person)).parentFrame()!.frameElement();
  expect(await view.boundingBox()).toMatchObject({ width: 800, height: 600 });
  await probe("__kyrViewerSetCovered", true);
  await expect.poll(() => view.isVisible()).toBe(false);
});
