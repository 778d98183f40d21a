/*
 * Sends a scripted reply through withReplyLimit with a small limit, and looks at what the reader
 * gets and at the signal that the inner request was given.
 */
import { createModels, fauxAssistantMessage, fauxProvider } from "@earendil-works/pi-ai";
import { expect, test } from "vitest";
import { withReplyLimit } from "./reply-limit.ts";

async function replyTo(text: string, longest: number) {
  const faux = fauxProvider({ provider: "scripted", models: [{ id: "m" }], tokensPerSecond: 5000 });
  const models = createModels();
  models.setProvider(faux.provider);
  faux.appendResponses([() => fauxAssistantMessage(text)]);
  // No options are passed in, so this signal can only be aborted by the limiter itself.
  const asked = Promise.withResolvers<AbortSignal | undefined>();
  const limited = withReplyLimit((model, context, options) => {
    asked.resolve(options?.signal);
    return models.streamSimple(model, context, options);
  }, longest);
  const reply = await limited(faux.getModel("m")!, { messages: [] } as never);
  const { stopReason, content } = await reply.result();
  const written = content[0]?.type === "text" ? content[0].text : "";
  return { stopReason, written, signal: await asked.promise };
}

test("a reply that grows without end is cut off, and its request ended", async () => {
  const endless = "again and ".repeat(10_000);
  const { stopReason, written, signal } = await replyTo(endless, 500);
  expect(stopReason).toBe("length");
  expect(endless.startsWith(written)).toBe(true);
  // The piece that crosses the limit is still passed on before the reply ends, so the text is a
  // little longer than 500.
  expect(written.length).toBeGreaterThan(500);
  expect(written.length).toBeLessThan(1000);
  // The abort follows in a later step than the final event, so it may not have happened yet when
  // the result is there.
  await expect.poll(() => signal?.aborted).toBe(true);
});

test("any other reply comes whole", async () => {
  // These 400 characters stay below the limit of 500.
  const text = "a reply ".repeat(50);
  expect(await replyTo(text, 500)).toMatchObject({ stopReason: "stop", written: text });
});
