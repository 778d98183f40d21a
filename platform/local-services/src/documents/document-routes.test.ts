/*
 * Checks that reading PDFs without end doesn't hold up the rest of the services: one upload must
 * be refused, and another is still being read while a second person signs in.
 */
import { endlessPdf } from "@kyr/test-kit/sample-pdf.ts";
import { expect, test } from "vitest";
import { startTestServices } from "../testing/services.ts";
import { tokensOf } from "../testing/visitor.ts";

test("an uploaded PDF that repeats itself without end keeps nobody from signing in", async () => {
  const { origin } = await startTestServices();
  const { access_token } = await tokensOf(origin);
  const parse = (pdf: Uint8Array) => {
    const body = new FormData();
    body.set("instructions", JSON.stringify({ mode: "text" }));
    body.set("file", new Blob([Buffer.from(pdf)]));
    const headers = { authorization: `Bearer ${access_token}` };
    return fetch(new URL("/extraction/parse", origin), { method: "POST", headers, body });
  };
  const refused = await parse(await endlessPdf("page"));
  // The reason is looked for in the status text, where the document routes repeat a refusal's
  // message.
  expect([refused.status, refused.statusText]).toEqual([
    501,
    expect.stringContaining("more than a million pages"),
  ]);

  // This one is read until the services end.
  parse(await endlessPdf("drawing")).catch(() => {});
  // The sign-in has to succeed while that upload is pending, so the request above isn't awaited.
  const ben = { email: "ben@example.com", password: "battery staple" };
  await expect(tokensOf(origin, { person: ben })).resolves.toHaveProperty("access_token");
});
