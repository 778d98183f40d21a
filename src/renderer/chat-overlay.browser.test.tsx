/*
 * Runs the floating chat's page in a browser against a scripted desktop. The tests emit the events
 * that tell the page what to show, then check what it draws, where typed text lands and which app
 * actions it requests. A click on the pill merely records a request here, and the card is
 * announced when a test emits that event itself. The tests use this gap to type or change the job
 * in between.
 */
import { job, message } from "@kyr/agent-ui/testing/records.ts";
import { accessibilityViolations, renderScreen } from "@kyr/agent-ui/testing/render-screen.tsx";
import { scriptedDesktop } from "@kyr/agent-ui/testing/scripted-desktop.ts";
import { stopClock } from "@kyr/test-kit/stop-timers.ts";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { ChatOverlayApp } from "./chat-overlay.tsx";
import { typedSinceLeaving } from "./shared/leaving-text.ts";

const card = page.getByTestId("chat-overlay-card");
const composer = page.getByRole("textbox", { name: "Message" });

async function openOverlay() {
  const desktop = scriptedDesktop({ listAgents: () => [job("a"), job("b")] });
  await renderScreen(<ChatOverlayApp />, desktop);
  const show = (agentId: string | undefined, kind: "pill" | "card" | null) =>
    desktop.emit({ type: "chat-overlay-changed", agentId, kind, unread: false });
  return { desktop, show };
}

test("the pill asks the window for the card, which has what is typed before the window has answered", async () => {
  const { desktop, show } = await openOverlay();
  show("a", "pill");
  const pill = page.getByRole("button", { name: "Show the chat for Task a" });
  await pill.click();
  expect(desktop.requestAppAction).toHaveBeenCalledWith({
    kind: "chat-presentation",
    presentation: "overlay",
  });
  // The click has put an unseen card under the pill and focused its text field, so these keys land
  // there although no event has announced the card.
  await userEvent.keyboard("Why two?");
  await expect.element(pill).toBeVisible();
  show("a", "card");
  // Typed without waiting for the card to be drawn. The field must stay the same element through
  // the switch, or these letters would be lost.
  await userEvent.keyboard(" And when?");
  await expect.element(card).toBeVisible();
  await expect.element(composer).toHaveValue("Why two? And when?");
  expect(await accessibilityViolations()).toEqual([]);
  show(undefined, "card");
  await expect.element(card).not.toBeInTheDocument();
});

test("what follows the click that minimizes the card is handed out for the document", async () => {
  const { show } = await openOverlay();
  show("a", "card");
  await userEvent.click(page.getByRole("button", { name: "Minimize the chat" }));
  await userEvent.keyboard("Dear ");
  const typed = typedSinceLeaving();
  window.dispatchEvent(new Event("blur"));
  expect(await typed).toEqual([{ text: "Dear " }]);
});

test("a card that appears by itself takes no press that was meant for what it covers", async () => {
  const { desktop, show } = await openOverlay();
  const minimize = page.getByRole("button", { name: "Minimize the chat" });
  const pill = page.getByRole("button", { name: "Show the chat for Task a" });
  const press = async (isByPerson: boolean) => {
    // The page requests an action when it mounts, and so does a click on the pill. Clearing them
    // leaves the count to this press alone.
    desktop.requestAppAction.mockClear();
    await expect.element(card).toBeVisible();
    await userEvent.click(minimize, { force: true });
    expect(desktop.requestAppAction).toHaveBeenCalledTimes(isByPerson ? 1 : 0);
  };
  show("a", "pill");
  // The pill must have been drawn before the card is announced, since the guard is raised for a
  // card that follows a drawn pill.
  await expect.element(pill).toBeVisible();
  stopClock();
  show("a", "card");
  // The presses fall at 0, 300, 600, 900 and 1200 ms of the stopped clock, and none of them may
  // get through.
  for (let count = 0; count < 5; count++) {
    await press(false);
    vi.advanceTimersByTime(300);
  }
  vi.useRealTimers();
  await expect.poll(() => document.body.ariaDisabled).toBeNull();
  await press(true);

  // This time the person calls the card up, so no guard is raised and the first press counts.
  show("a", "pill");
  await pill.click();
  show("a", "card");
  await press(true);
});

test("what is typed for a job's chat reaches no other job that is selected before the chat is open", async () => {
  const { show } = await openOverlay();
  show("a", "pill");
  await page.getByRole("button", { name: "Show the chat for Task a" }).click();
  await userEvent.keyboard("Why");
  show("b", "pill");
  // Hovering waits for the second pill without moving the focus. The first job's unseen field is
  // gone by then, so the next keys have no field to land in.
  await page.getByRole("button", { name: "Show the chat for Task b" }).hover();
  await userEvent.keyboard("not");
  show("b", "card");
  await expect.element(composer).toHaveValue("");
  show("a", "card");
  await expect.element(composer).toHaveValue("Why");
});

test("follows the selected job from the moment of the event", async () => {
  const { desktop, show } = await openOverlay();
  show("a", "card");
  await expect.element(card).toMatchTextContent("Task a");
  show("b", "card");
  // Sent without waiting for React to draw the new job. The transcript is switched in the event
  // handler itself, so this message is kept and the one for a is dropped.
  desktop.emit({
    type: "chat-appended",
    agentId: "b",
    message: message("1", "assistant", "For b"),
  });
  desktop.emit({
    type: "chat-appended",
    agentId: "a",
    message: message("2", "assistant", "For a"),
  });
  await expect.element(card).toMatchTextContent(/Task b.*For b/);
  desktop.emit({ type: "agent-updated", agent: job("b", { title: "Renamed" }) });
  desktop.emit({ type: "agent-updated", agent: job("c") });
  await expect.element(card).toMatchTextContent("Renamed");
  await expect.element(card).not.toMatchTextContent("For a");
});

test("a message that can't be sent is reported by the window", async () => {
  const { desktop, show } = await openOverlay();
  desktop.sendPrompt.mockRejectedValue(new Error("notes.md can't be saved."));
  show("a", "card");
  await composer.fill("Why?");
  await userEvent.keyboard("{Enter}");
  const message = "notes.md can't be saved.";
  await expect
    .poll(() => desktop.requestAppAction.mock.lastCall)
    .toEqual([{ kind: "report-failure", method: "sendPrompt", message }]);
});

test("keeps each job's draft while the card is away", async () => {
  const { show } = await openOverlay();
  show("a", "card");
  await composer.fill("Half a thought");
  show("a", null);
  // Waits until the card is unmounted, so that the draft can't survive merely in the text field.
  await expect.element(card).not.toBeInTheDocument();
  show("b", "card");
  await expect.element(composer).toHaveValue("");
  show("a", "card");
  await expect.element(composer).toHaveValue("Half a thought");
});
