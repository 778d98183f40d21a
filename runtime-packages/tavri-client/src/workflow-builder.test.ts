/*
 * Runs workflows through the staged interface against a local server, and checks both the results
 * and the requests that arrived. Each test plans the server's replies, builds a workflow on its
 * address, and decodes the received bodies with `contentOf`. The failure cases also pin down when
 * an error appears: at the call that adds something, or as a numbered step in the result.
 */
import { expect, test } from "vitest";
import { BuildActions } from "./build-records.ts";
import { workflow } from "./staged-workflow-builder.ts";
import { contentOf, type PlannedReply, startCloud } from "./testing/cloud.ts";

const URL = "https://files.example/a.pdf";

/**
 * With no replies planned, the server answers 200 with an empty JSON object.
 */
async function start(...replies: PlannedReply[]) {
  const { baseUrl, requests } = await startCloud(...replies);
  return { builder: workflow({ apiKey: "key", baseUrl }), requests };
}

test("uploads local files under their names, in order, and leaves remote ones to the service", async () => {
  const { builder, requests } = await start({ body: "# Text" });
  const steps: number[] = [];
  const result = await builder
    .addFilePart(URL)
    .addHtmlPart(Buffer.from("page"), [Buffer.from("style")], { layout: "wide" })
    .addNewPage({ pageCount: 2 })
    .addDocumentPart("d1", { layer: "notes", password: "p" }, [BuildActions.rotate(90)])
    .applyAction(BuildActions.applyInstantJson(Buffer.from("marks")))
    .outputMarkdown()
    .execute({ onProgress: (step) => steps.push(step) });

  expect(result).toEqual({
    success: true,
    errors: [],
    output: { content: "# Text", mimeType: "text/markdown", filename: "output.md" },
  });
  expect(steps).toEqual([1, 2, 3]);
  const instructions = {
    parts: [
      { file: { url: URL } },
      { html: "asset_0", assets: ["asset_1"], layout: "wide" },
      { page: "new", pageCount: 2 },
      {
        document: { id: "d1", layer: "notes" },
        password: "p",
        actions: [{ type: "rotate", rotateBy: 90 }],
      },
    ],
    actions: [{ type: "applyInstantJson", file: "asset_2" }],
    output: { type: "markdown" },
  };
  // Comparing entries makes the order of the form fields count, which `toEqual` ignores in
  // objects. The page is registered before its style, and the URL takes no name.
  expect(Object.entries(await contentOf(requests[0]!))).toEqual(
    Object.entries({ asset_0: "page", asset_1: "style", asset_2: "marks", instructions }),
  );
});

test("records a failure with its step, and never runs twice", async () => {
  const { builder, requests } = await start();
  // The check for parts fails in step 1, before any file is read or request sent.
  expect((await builder.execute()).errors).toMatchObject([
    { step: 1, error: { message: "Workflow has no parts to execute" } },
  ]);
  await expect(builder.execute()).rejects.toThrow("already been executed");
  expect(() => builder.addNewPage()).toThrow("already been executed");
  expect(requests).toEqual([]);

  // A path is accepted when it is added; the file is looked for only in step 2.
  const missing = (await start()).builder.addFilePart("/no/such.pdf");
  expect((await missing.execute()).errors).toMatchObject([
    { step: 2, error: { message: "File not found: /no/such.pdf" } },
  ]);
});

test("refuses at once what can't be sent", async () => {
  const { builder } = await start();
  expect(() => builder.addFilePart(7 as never)).toThrow("Invalid file input provided to workflow");
  expect(() => builder.addHtmlPart(URL, [URL])).toThrow("HTML assets must be local files");
  // A dpi of 0 counts as not given.
  expect(() => builder.outputImage("png", { dpi: 0 })).toThrow("Image output requires");
});

test("a dry run sends no file, and leaves the workflow ready to run", async () => {
  // The replies are used in turn: the first dry run fails, the second succeeds, and the third
  // reply serves the real run.
  const { builder, requests } = await start(
    { status: 400 },
    { body: { cost: 1 } },
    { body: "pdf" },
  );
  builder.addFilePart(Buffer.from("file"));
  expect(await builder.dryRun()).toMatchObject({ success: false, errors: [{ step: 0 }] });
  expect(await builder.dryRun()).toEqual({ success: true, errors: [], analysis: { cost: 1 } });
  // The body is JSON without a form, though it still names "asset_0". The PDF output was filled in
  // by default.
  expect(await contentOf(requests[1]!)).toEqual({
    parts: [{ file: "asset_0" }],
    output: { type: "pdf" },
  });
  expect((await builder.execute()).output).toMatchObject({ filename: "output.pdf" });
  expect(requests.map(({ url }) => url)).toEqual(["/analyze_build", "/analyze_build", "/build"]);
});
