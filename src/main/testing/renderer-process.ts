import type { Frame } from "playwright-core";

/** The id of the process that draws a frame. DevTools names it only in a trace. */
export async function rendererOf(frame: Frame): Promise<number> {
  const session = await frame.page().context().browser()!.newBrowserCDPSession();
  const mark = crypto.randomUUID();
  const found = new Promise<number>((resolve) =>
    session.on("Tracing.dataCollected", ({ value }) => {
      for (const { name, pid } of value) if (name === mark) resolve(Number(pid));
    }),
  );
  await session.send("Tracing.start", {
    traceConfig: { includedCategories: ["blink.user_timing"] },
  });
  try {
    await frame.evaluate((mark) => void performance.mark(mark), mark);
  } finally {
    await session.send("Tracing.end");
  }
  return found;
}
