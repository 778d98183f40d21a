import { expect, test, vi } from "vitest";
import { workOn } from "../testing/document-work.ts";

/** What a page or script of a steered agent may not do in the person's name. */

const GAME = `<button id="look">Look</button><button id="play" onclick="play()">Play</button>
<script>const play = () => kyrCanvas.send({ trigger: "play", mode: "run" });</script>`;

test("after Stop, a page starts the agent again only by a press in it", async () => {
  const { person, page, agent, model } = await workOn({ "notes.md": "Owls.", "game.html": GAME });
  expect(await agent("show_page", { file: "game.html" })).toMatchObject({ ok: true });
  const game = page.frameLocator("[data-testid=canvas-frame]");
  const release = model.holdBefore("two");
  await person.ask("say one two");
  await person.chat().getByText("one", { exact: true }).waitFor();
  // A press before Stop doesn't count, nor does the one on "Stop" itself.
  await game.getByText("Look").click();
  const stop = person.button("Stop the running agent");
  await stop.click();
  release();
  await stop.waitFor({ state: "detached" });

  const asked = vi.fn();
  const request = model.nextRequest().then(asked);
  await game.locator("#play").evaluate(() => setTimeout("play()"));
  await page.getByText("Pages can't start this agent").first().waitFor();
  expect(asked).not.toHaveBeenCalled();
  await game.getByText("Play").click();
  await request;
});
