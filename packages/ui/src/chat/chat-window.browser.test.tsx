/*
 * Exercises the whole chat window in a real browser. Each test mounts it with renderChat, plays
 * the owner by passing new props through update, acts with mouse and keys, and then checks the
 * callbacks or what is drawn. What is typed lives in a drafts store, which some tests create
 * themselves so that they can write to it from outside. Time is real except between stopClock and
 * vi.useRealTimers, where it moves only when a test advances it.
 */
import { ADVANCED_SETTINGS_PATH, missingToolError } from "@kyr/agent-protocol/errors.ts";
import type { ChatMessage, ChatPart, PendingUiRequest } from "@kyr/desktop-protocol/records.ts";
import { editField, MESSAGE_FIELD } from "@kyr/desktop-protocol/typed-words.ts";
import { stopClock } from "@kyr/test-kit/stop-timers.ts";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { createDrafts } from "../lib/draft.ts";
import { message } from "../testing/records.ts";
import { accessibilityViolations } from "../testing/render-screen.tsx";
import { conversationCitations } from "./markdown/conversation-citations.ts";
import { streaming, thinking, toolCall } from "./testing/chat-records.ts";
import { button, renderChat } from "./testing/render-chat.tsx";

const QUESTION = message("q", "user", "What is the notice period?");
/**
 * The id is the same at each call, so passing another answer in a later update stands for one
 * message that has grown or changed.
 */
const answer = (...parts: (string | ChatPart)[]) => message("a", "assistant", ...parts);
const nextFrame = () => new Promise(requestAnimationFrame);

test("a prompt is sent trimmed, and refused while the agent works", async () => {
  const onStop = vi.fn();
  const chat = await renderChat({ onStop });
  // The first Enter finds nothing but blanks and sends nothing; the second sends the word without
  // the blanks around it.
  await userEvent.type(chat.field, "  {Enter}Hello {Enter}");
  expect(chat.onSend.mock.calls).toEqual([["Hello"]]);
  await chat.update({ busy: true });
  // The refused words must stay in the field, which is checked further down once the next turn has
  // begun.
  await userEvent.type(chat.field, "More{Enter}");
  await expect.element(page.getByRole("alert")).toMatchTextContent("Not sent");
  await button("Stop the running agent").click();
  await expect.element(button("Stop the running agent")).toHaveTextContent("Stopping…");
  expect(onStop).toHaveBeenCalledOnce();

  // Going idle and busy again makes a new turn, which must begin with neither the pending stop nor
  // the refusal of the last one.
  await chat.update({ busy: false });
  await chat.update({ busy: true });
  await expect.element(button("Stop the running agent")).toHaveTextContent("Stop");
  await expect.element(page.getByRole("alert")).not.toBeInTheDocument();
  await expect.element(chat.field).toHaveValue("More");
  expect(chat.onSend).toHaveBeenCalledOnce();
});

test("who listens hears that the agent works, asks and has answered, and who says what", async () => {
  const chat = await renderChat({ messages: [QUESTION] });
  // Joins the text of all live regions, so a stray announcement in another region would fail the
  // exact comparisons below.
  const heard = () =>
    page
      .getByRole("status")
      .elements()
      .map(({ textContent }) => textContent)
      .join("");
  // Messages that are there when the chat opens are not announced.
  expect(heard()).toBe("");
  await chat.update({ busy: true });
  await expect.poll(heard).toBe("Working…");
  const request: PendingUiRequest = { id: "r", method: "confirm", title: "Delete a.pdf?" };
  const asks = { kind: "permission", request } as const;
  await chat.update({ messages: [QUESTION, answer(asks)] });
  await expect.poll(heard).toContain("The agent asks: Delete a.pdf?");
  const said = [QUESTION, answer({ ...asks, resolved: true }, "Thirty days.")];
  await chat.update({ messages: said });
  // The question is resolved but the turn goes on, so the announcement falls back to the work.
  await expect.poll(heard).toBe("Working…");
  await chat.update({ busy: false });
  await expect.poll(heard).toBe("The agent has answered.");
  // With the turn over, the last part of the last answer decides the wording: an error reads as a
  // failure, and a stop as an interruption.
  await chat.update({
    messages: [...said, QUESTION, answer({ kind: "error", message: "No key." })],
  });
  await expect.poll(heard).toBe("The agent has failed.");
  await chat.update({ messages: [...said, QUESTION, answer({ kind: "stopped" })] });
  await expect.poll(heard).toBe("The agent was interrupted.");
  // The speakers' names are part of the transcript's text, so the order of who said what can be
  // heard as well as seen.
  await expect
    .element(page.getByTestId("chat-scroll"))
    .toMatchTextContent(/^You: What is the notice.*Agent: Delete a\.pdf.*Thirty days/);
});

test("a job's composer shows what its owner holds", async () => {
  const drafts = createDrafts();
  const chat = await renderChat({ drafts });
  // Enter sends the first word and empties the field, so only the second is left when the store is
  // written from outside.
  await userEvent.type(chat.field, "Hello{Enter}again");
  drafts(MESSAGE_FIELD).set("Hello\n\nagain");
  await expect.element(chat.field).toHaveValue("Hello\n\nagain");
  // The other job comes with a store of its own, and nothing of the first may show through.
  await chat.update({ jobId: "other", drafts: createDrafts() });
  await expect.element(chat.field).toHaveValue("");
});

test("the composer grows with its text up to a limit, and never sideways", async () => {
  const chat = await renderChat();
  const sizeWith = async (text: string) => {
    await chat.field.fill(text);
    return [chat.field.element().clientWidth, chat.field.element().clientHeight];
  };
  const [width, height] = await sizeWith("");
  // Two more lines of 20 pixels each make the 40.
  expect(await sizeWith("a\nb\nc")).toEqual([width, height! + 40]);
  const [longWidth, longHeight] = await sizeWith("a".repeat(5000));
  // Not an exact match, because a scrollbar may take some of the inner width once the text is
  // higher than the limit.
  expect(longWidth).toBeLessThanOrEqual(width!);
  expect(longHeight).toBe(160);
});

test("nothing is sent while the access mode changes", async () => {
  // Held open by the test, so the change of mode stays under way until it is resolved below.
  const change = Promise.withResolvers<void>();
  const chat = await renderChat({
    accessMode: "full-access",
    onAccessModeChange: () => change.promise,
  });
  await button(/^Choose access mode/).click();
  await page.getByRole("menuitemradio", { name: /^Sandboxed/ }).click();
  await expect.element(page.getByText("Updating access mode before the next turn…")).toBeVisible();
  await userEvent.type(chat.field, "Hello{Enter}");
  expect(chat.onSend).not.toHaveBeenCalled();
  change.resolve();
  // The button can only be used again because the words typed meanwhile were kept.
  await expect.element(button("Send")).toBeEnabled();
  await expect.element(chat.field).toHaveFocus();
});

test("full access that was asked for one job is not given to the next one on screen", async () => {
  const onAccessModeChange = vi.fn(async () => {});
  const chat = await renderChat({ accessMode: "sandboxed", onAccessModeChange });
  await button(/^Choose access mode/).click();
  await page.getByRole("menuitemradio", { name: /^Full access/ }).click();
  await expect.element(button("Confirm full access")).toBeVisible();
  // The confirmation is still open when the job changes. It must go with its job, or the next
  // press would grant access to the wrong one.
  await chat.update({ jobId: "other" });
  await expect.element(button("Confirm full access")).not.toBeInTheDocument();
  // The new job isn't held up by the abandoned choice: its prompt goes out at once.
  await userEvent.type(chat.field, "Hello{Enter}");
  expect(chat.onSend).toHaveBeenCalledOnce();
  expect(onAccessModeChange).not.toHaveBeenCalled();
});

test("the transcript follows a streaming answer until the person scrolls up", async () => {
  const chat = await renderChat({ busy: true });
  // Pixels between the view and the end of the transcript; 0 means that the view is at the end.
  const distance = () => {
    const { scrollHeight, scrollTop, clientHeight } = chat.scrollArea;
    return scrollHeight - scrollTop - clientHeight;
  };
  const stream = (lines: number) =>
    chat.update({ messages: [answer(streaming("Line\n\n".repeat(lines)))] });
  // Scroll events are delivered with a frame, so without the wait the next update could come
  // before the chat knows where the person went.
  const scrollTo = async (top: number) => {
    chat.scrollArea.scrollTop = top;
    await nextFrame();
    await nextFrame();
  };
  await stream(40);
  expect([chat.scrollArea.scrollTop > 0, distance()]).toEqual([true, 0]);
  await scrollTo(100);
  await stream(50);
  expect(chat.scrollArea.scrollTop).toBe(100);
  // The sum is the scroll position of the very end, so this stops 40 pixels short of it. That is
  // near enough to count as the end, and following resumes.
  await scrollTo(chat.scrollArea.scrollTop + distance() - 40);
  await stream(60);
  expect(distance()).toBe(0);
  // Sending a prompt takes the view to the end again, even from far up.
  await scrollTo(100);
  await chat.update({ busy: false });
  await userEvent.type(chat.field, "Go on{Enter}");
  await chat.update({ busy: true });
  expect(distance()).toBe(0);
  // Having scrolled up in one job must not keep the next one from following its answer.
  await scrollTo(0);
  await chat.update({ jobId: "other", messages: [] });
  await stream(40);
  expect(distance()).toBe(0);
});

/**
 * Users and assistants take turns, so the odd messages are the answers, and each message's link is
 * labelled with its own index.
 */
const LONG = Array.from({ length: 300 }, (_, index) =>
  message(
    `m${index}`,
    index % 2 ? "assistant" : "user",
    `Message ${index} [${index}](a.pdf#page=1)`,
  ),
);

test("a transcript at its end stays there when its pane shrinks", async () => {
  const messages = Array.from({ length: 12 }, (_, n) =>
    message(`m${n}`, "assistant", "word ".repeat(80)),
  );
  const { scrollArea } = await renderChat({ messages });
  // Text above the view wraps anew, and the browser scrolls by itself to keep the view's first line.
  for (const width of [640, 630, 460, 280]) {
    scrollArea.parentElement!.style.width = `${width}px`;
    // Resize observers run after the frame's callbacks, so the timeout set inside the frame waits
    // until they have had their turn at this width.
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  }
  const height = scrollArea.scrollHeight;
  // A precision of -1 allows a difference of less than 5 pixels, which leaves room for rounded
  // scroll positions.
  await expect.poll(() => scrollArea.scrollTop + scrollArea.clientHeight).toBeCloseTo(height, -1);
});

test("a long conversation opens at its end and stays there while the rest is drawn", async () => {
  const chat = await renderChat({ messages: LONG });
  // The oldest message lies farthest from the view. Once it is in the document, the drawing of the
  // rest can be judged by whether the newest is still in view.
  await expect.element(page.getByTestId("message-m0")).toBeInTheDocument();
  await expect.element(page.getByTestId("message-m299")).toBeInViewport();
  expect(chat.scrollArea.querySelectorAll("[data-citation-offset]")).toHaveLength(300);
});

test("a focused citation is scrolled to for every request, however far back it lies", async () => {
  // Only answers are counted: index 10 is the eleventh odd message, 2 × 10 + 1 = 21, which is the
  // label looked for below.
  const citation = conversationCitations(LONG)[10]!;
  const chat = await renderChat({ messages: LONG });
  // The citation is the same both times and only the request's id differs. The view is put back to
  // the end in between, so the second round fails if a repeated request is ignored.
  for (const requestId of [1, 2]) {
    chat.scrollArea.scrollTop = chat.scrollArea.scrollHeight;
    await chat.update({ focusedCitation: { ...citation, requestId, takesKeyboard: true } });
    await expect.element(button(/^Citation 21:/)).toBeInViewport();
    const ringed = [...document.querySelectorAll("[data-citation-active=true]")];
    // Exactly one citation is marked, and it has the keyboard because the request asked for that.
    expect(ringed).toEqual([document.activeElement]);
    expect(ringed[0]?.textContent).toBe("21");
  }
});

test("a citation in the middle of a very long answer is scrolled to while the rest is drawn", async () => {
  // Each is much higher than its room is estimated.
  const code = `\`\`\`\n${"a\n".repeat(500)}\`\`\``;
  const sections = Array.from({ length: 60 }, (_, n) => `See [1](a${n}.pdf#page=1)\n\n${code}\n\n`);
  const messages = [answer(sections.join("")), message("b", "assistant", "The end")];
  // Thirty sections of 500 lines lie above this citation, so a wrong estimate of their heights
  // would add up to a large miss.
  const citation = conversationCitations(messages)[30]!;
  await renderChat({ messages, focusedCitation: { ...citation, requestId: 1 } });
  // Looked up once, straight after rendering, so the check holds this very element and fails if it
  // is replaced while the rest is drawn.
  const cited = document.querySelector("[data-citation-active=true] button");
  await expect.element(page.elementLocator(cited!)).toBeInViewport();
});

test("an answer that streams does not pull the view away from a focused citation", async () => {
  const earlier = LONG.slice(0, 20);
  // The chat opens at its end with a turn running, which is when it would follow the answer by
  // itself. The focused citation has to end that.
  const chat = await renderChat({ messages: earlier, busy: true });
  await chat.update({ focusedCitation: { ...conversationCitations(earlier)[0]!, requestId: 1 } });
  for (let words = 1; words <= 20; words++) {
    await chat.update({ messages: [...earlier, answer(streaming("word ".repeat(words)))] });
    // A frame after each word gives the following a chance to move the view, which one large
    // update might not.
    await nextFrame();
  }
  await expect.element(button(/^Citation 1:/)).toBeInViewport();
});

test("steps are folded into a line that says what is going on, then what was done", async () => {
  const steps = [
    toolCall("ls"),
    thinking("**Checking clause 5**\nIt may differ."),
    toolCall("read", { args: { path: "a.pdf" }, result: "Thirty days" }),
    toolCall("grep", { status: "error" }),
  ];
  const chat = await renderChat({ busy: true, messages: [answer(...steps)] });
  const headline = page.getByTestId("activity-headline");
  // While there are only steps, the bold first line of the latest thought is the headline.
  await expect.element(headline).toHaveTextContent("Checking clause 5");
  await chat.update({ messages: [answer(...steps, streaming("It is"))] });
  // Once text follows, the line sums up what was done. The failed search and the thought are left
  // out of the count.
  await expect.element(headline).toHaveTextContent("Listed 1 folder, read 1 file");

  await button(/4 steps/).click();
  const rows = page.getByTestId("activity-row");
  const [first = 0, ...lefts] = rows.elements().map((row) => row.getBoundingClientRect().left);
  // The listing and the thought start at the same edge, and the two calls after the thought are
  // set in by 16 pixels beneath it.
  expect(lefts.map((left) => left - first)).toEqual([0, 16, 16]);
  await rows.nth(2).click();
  // The clones are equal but new objects, as records are that arrive again. The opened step must
  // stay open, so its state can't hang on the identity of the record.
  await chat.update({ messages: [answer(...structuredClone(steps), "It is so.")] });
  await expect.element(page.getByText("Thirty days")).toBeVisible();
  expect(await accessibilityViolations()).toEqual([]);
  // Folding the steps forgets which of them were open.
  await button(/4 steps/).click();
  await button(/4 steps/).click();
  await expect.element(page.getByText("Thirty days")).not.toBeInTheDocument();
});

test("a call of a tool that doesn't exist doesn't read as if it had been made", async () => {
  // Built by the protocol's own function, so the test keeps up with the wording by which such a
  // failure is told from others.
  const result = missingToolError("web_search_and_email");
  const call = toolCall("web_search_and_email", { status: "error", result });
  await renderChat({ messages: [answer(call)] });
  await expect.element(button(/1 step/)).toMatchTextContent("No such toolweb_search_and_email");
});

test("a step's result of a million characters opens whole", async () => {
  // One line of 500,000 characters that can wrap, one of the same length that can't, and a last
  // word that shows whether the end was cut off: 1,000,005 characters in all.
  const result = `${"word ".repeat(100_000)}\n${"x".repeat(500_000)}\nend`;
  await renderChat({ messages: [answer(toolCall("read", { result }))] });
  await button(/1 step/).click();
  await page.getByTestId("activity-row").click();
  const shown = Array.from(document.querySelectorAll("pre"), ({ textContent }) => textContent);
  // Compared outside the matcher, so that a failure prints false and not a difference of a million
  // characters.
  expect(shown.at(-1) === result).toBe(true);
});

test("the agent's questions are answered by their cards until they are resolved", async () => {
  // One request for each form of answer: a yes or no, a choice from a list, and free text.
  const requests: PendingUiRequest[] = [
    { id: "c", method: "confirm", title: "Edit it?" },
    { id: "s", method: "select", title: "Which?", options: ["Lease", "Deed"] },
    { id: "i", method: "input", title: "Author" },
  ];
  const asking = (resolved: boolean): ChatMessage[] => [
    {
      ...answer(...requests.map((request) => ({ kind: "permission" as const, request, resolved }))),
      createdAt: 0,
    },
  ];
  const chat = await renderChat({ messages: asking(false) });
  expect(await accessibilityViolations()).toEqual([]);
  // The pointer starts away from the cards and comes to them by moving, as a person's would.
  await chat.field.hover();
  for (const name of ["Allow", "Deny", "Deed", "Submit"]) await button(name).click();
  // Unlike a prompt, an answer is passed on with its blanks, so the leading one appears in the
  // decision below.
  await userEvent.type(page.getByRole("textbox", { name: "Author" }), " Jo{Enter}");
  await expect.element(chat.field).toHaveFocus();
  // The focus moves here on Enter, and the key must not leave a line break behind.
  await expect.element(chat.field).toHaveValue("");
  await button("Cancel").first().click();
  // The first question is answered three times because the messages still call it unresolved: the
  // cards close only when the owner says so, not on a press.
  expect(chat.onDecision.mock.calls).toEqual([
    ["c", { kind: "confirm", confirmed: true }],
    ["c", { kind: "confirm", confirmed: false }],
    ["s", { kind: "value", value: "Deed" }],
    ["i", { kind: "value", value: "" }],
    ["i", { kind: "value", value: " Jo" }],
    ["c", { kind: "cancel" }],
  ]);
  // A message of nothing but questions has no text to copy, so its row of controls is empty.
  expect(page.getByTestId("message-controls-a").element().textContent).toBe("");
  await chat.update({ messages: asking(true) });
  expect(chat.scrollArea.querySelectorAll("[role=group] :enabled")).toHaveLength(0);
  expect(await accessibilityViolations()).toEqual([]);
});

test("a half-typed answer is there again when its question comes back on screen", async () => {
  const request: PendingUiRequest = { id: "tenant", method: "input", title: "Tenant" };
  const asking = [message("a", "assistant", { kind: "permission", request })];
  const chat = await renderChat({ messages: asking });
  const field = page.getByRole("textbox", { name: "Tenant" });
  await userEvent.type(field, "Jo");
  // The other job takes the question off the screen and its field with it, so the half-typed
  // answer has to be kept outside the field.
  await chat.update({ jobId: "other", messages: [] });
  await expect.element(field).not.toBeInTheDocument();
  await chat.update({ jobId: "job", messages: asking });
  await expect.element(field).toHaveValue("Jo");
});

test("a question takes no press in the first second after it has appeared or moved", async () => {
  const request = { id: "c", method: "confirm", title: "Edit it?" } as const;
  const question = answer({ kind: "permission", request, resolved: false });
  // Stopped before the question is drawn, so that its first second passes only as the loop below
  // advances it.
  stopClock();
  const chat = await renderChat({ messages: [question] });
  const allow = button("Allow").element() as HTMLElement;
  // Clicks that go on, as in a game, mean nothing either.
  for (let count = 0; count < 8; count++) {
    allow.click();
    // Eight clicks 200 ms apart put the last at 1.4 seconds. It is refused too, so each click must
    // prolong the wait and not just fall within a fixed second.
    vi.advanceTimersByTime(200);
  }
  vi.useRealTimers();
  expect(chat.onDecision).not.toHaveBeenCalled();
  await chat.field.hover();
  await button("Allow").click();
  expect(chat.onDecision).toHaveBeenCalledOnce();
  // Moves the question down by 40 pixels, after which the click that follows at once is refused
  // like one on a new question.
  chat.scrollArea.style.marginTop = "40px";
  allow.click();
  expect(chat.onDecision).toHaveBeenCalledOnce();

  // Nor is the second half of a double click meant for it that began on a menu, or on that of a page.
  const menu = document.createElement("button");
  // Hiding on the first click uncovers the button, so the second half of the double click lands on
  // it.
  menu.onclick = () => {
    menu.hidden = true;
  };
  const pageMenu = document.createElement("iframe");
  // A click inside a frame isn't seen by the document around it, so this cover tests the case
  // where the chat gets no sign of the first click. The page can hide its own frame because srcdoc
  // shares the origin.
  pageMenu.srcdoc = "<script>onclick = () => { frameElement.hidden = true; }</script>";
  for (const cover of [menu, pageMenu]) {
    // A trial waits until the button can be clicked but doesn't press it, so the count of
    // decisions stays at one.
    await button("Allow").click({ trial: true });
    const { x, y, width, height } = allow.getBoundingClientRect();
    cover.style = `position: fixed; z-index: 99; left: ${x}px; top: ${y}px; width: ${width}px; height: ${height}px`;
    document.body.append(cover);
    // The frame's click handler exists only after its document has loaded.
    if (cover === pageMenu) await new Promise((resolve) => (pageMenu.onload = resolve));
    stopClock();
    // The cover lies over the button, and without force the click would wait for it to go away.
    await userEvent.dblClick(allow, { force: true });
    vi.useRealTimers();
    // Shows that the first click did hit the cover; otherwise the count below would prove nothing.
    expect(cover.hidden).toBe(true);
    expect(chat.onDecision).toHaveBeenCalledOnce();
  }

  // Nor is a click that follows at the pace of a game.
  await button("Allow").click({ trial: true });
  pageMenu.hidden = false;
  stopClock();
  await userEvent.click(allow, { force: true });
  // The first click hides the frame, and the next comes 600 ms later: too slow for a double click,
  // yet still refused.
  vi.advanceTimersByTime(600);
  await userEvent.click(allow, { force: true });
  vi.useRealTimers();
  expect(chat.onDecision).toHaveBeenCalledOnce();

  // Whoever comes over from a page answers at once.
  pageMenu.hidden = false;
  // Takes the frame off the button, so that the pointer can travel from the page to the question.
  pageMenu.style.top = "0";
  await button("Allow").click({ trial: true });
  await userEvent.hover(pageMenu);
  await page.getByText("Edit it?").hover();
  await userEvent.click(allow, { force: true });
  expect(chat.onDecision).toHaveBeenCalledTimes(2);
  pageMenu.remove();
});

test("a message has one row of controls, and Copy takes its texts alone", async () => {
  // Replaced by a stub, so the test needs no permission for the clipboard and leaves its contents
  // alone.
  const writeText = vi.spyOn(navigator.clipboard, "writeText").mockResolvedValue();
  await renderChat({
    messages: [answer("One. ", toolCall("read"), "Two.")],
    onRetryMessage: vi.fn(),
  });
  // The time belongs to the row of controls, and following the last text directly shows that the
  // row stands once, at the message's end.
  await expect.element(page.getByTestId("message-a")).toHaveTextContent("Two.just now");
  await expect.element(button("Retry")).not.toBeInTheDocument();
  await button("Copy").click();
  // The call between the two texts leaves no trace, and they are joined as they are.
  expect(writeText).toHaveBeenCalledWith("One. Two.");
  await expect.element(button("Copy")).toBeVisible();
});

test("a text that returns while the person writes leaves the caret where it is", async () => {
  const drafts = createDrafts();
  await renderChat({ drafts });
  const field = page.getByRole("textbox", { name: "Message" });
  await field.fill("and on");
  // Three steps back from the end of "and on" put the caret right behind "and".
  await userEvent.keyboard("{ArrowLeft}{ArrowLeft}{ArrowLeft}");
  // The returning text goes in front, so the caret has to move along with the words it stood in.
  // Kept at offset 3, it would put the typed word into the middle of "Why?".
  drafts(MESSAGE_FIELD).set("Why?\n\nand on");
  await userEvent.keyboard(" so");
  await expect.element(field).toHaveValue("Why?\n\nand so on");
});

test("whoever finds words in the field goes on writing behind them", async () => {
  const drafts = createDrafts();
  const draft = drafts(MESSAGE_FIELD);
  draft.set("How long");
  await renderChat({ drafts });
  const field = page.getByRole("textbox", { name: "Message" });
  // Focused by script and not by a click, since a click would set the caret itself.
  (field.element() as HTMLElement).focus();
  await userEvent.keyboard(" is it?");
  await expect.element(field).toHaveValue("How long is it?");

  // A message that can't be sent comes back into the empty field.
  draft.set("");
  // Emptied and filled again while the field has the focus, so the caret has to go to the end
  // without a new focus event.
  draft.set("How long is it?");
  await userEvent.keyboard(" Roughly.");
  await expect.element(field).toHaveValue("How long is it? Roughly.");
});

test("a sent message is retried or edited in place, but not during a turn", async () => {
  const [onRetryMessage, onEditMessage] = [vi.fn(), vi.fn()];
  const drafts = createDrafts();
  const chat = await renderChat({
    messages: [QUESTION],
    busy: true,
    drafts,
    onRetryMessage,
    onEditMessage,
  });
  await expect.element(button("Retry")).toBeDisabled();
  await expect.element(button("Edit")).toBeDisabled();
  await chat.update({ busy: false });
  await button("Retry").click();
  expect(onRetryMessage).toHaveBeenCalledWith("q");

  const editor = page.getByRole("textbox", { name: "Edit message" });
  // The focus is still on Retry after the click, and Tab leads from there to Edit.
  await userEvent.keyboard("{Tab}{Enter}");
  await editor.fill("  ");
  // Enter on blanks saves nothing and leaves the editor open; Escape then closes it and gives the
  // focus back to the button that opened it.
  await userEvent.keyboard("{Enter}{Escape}");
  await expect.element(button("Edit")).toHaveFocus();
  // Enter opens the editor again with the question's own text, since the blanks were dropped, and
  // Shift with Enter adds a line to it.
  await userEvent.keyboard("{Enter}{Shift>}{Enter}{/Shift}In days. ");
  await chat.update({ busy: true });
  // A turn has begun while the editor was open. Enter is refused but the edit is kept, so the same
  // key saves it once the turn is over.
  await userEvent.keyboard("{Enter}");
  await expect.element(button("Save")).toBeDisabled();
  expect(onEditMessage).not.toHaveBeenCalled();
  await chat.update({ busy: false });
  await userEvent.keyboard("{Enter}");
  expect(onEditMessage.mock.calls).toEqual([["q", "What is the notice period?\nIn days."]]);
  expect(await accessibilityViolations()).toEqual([]);
  await chat.update({ messages: [] });
  // As the owner does once the message is taken back.
  drafts(editField("q")).set("");
  // The message is back under the same id. Because its draft was emptied, it must show as a
  // message and not as an open editor.
  await chat.update({ messages: [QUESTION] });
  await expect.element(editor).not.toBeInTheDocument();

  // Half an edit that was kept can be emptied, to begin anew.
  drafts(editField("q")).set("When");
  // Emptying by hand keeps the editor open, although the same empty draft written from outside
  // closes it below.
  await editor.fill("");
  await userEvent.keyboard("How");
  await expect.element(editor).toHaveValue("How");
  // Another page cancels it.
  drafts(editField("q")).set("");
  await expect.element(editor).not.toBeInTheDocument();
});

test("a message shows the first three items of its selection and counts the rest", async () => {
  const selection = ["docs/a.pdf", "docs/", "b.md", "x/c.txt", "y/"];
  // A picture within the address itself, so that nothing is fetched.
  const picture = "data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg'/>";
  await renderChat({
    messages: [{ ...QUESTION, selection }],
    // Only the first document has a thumbnail. The refusal for the others must lead to a tile with
    // the file's type.
    selectionThumbnail: async (path) =>
      path === "docs/a.pdf" ? picture : Promise.reject(new Error("none")),
  });
  const tiles = page.getByTestId("message-selection").getByRole("listitem");
  // The text of each tile runs together: the type and name for b.md, the name alone where there is
  // a picture, and for the last tile the count followed by the names of the two items left out.
  await expect
    .poll(() => tiles.elements().map(({ textContent }) => textContent))
    .toEqual(["a.pdf", "docs/", "MDb.md", "+2moreand c.txt, y"]);
  expect(tiles.first().element().querySelector("img")?.getAttribute("src")).toBe(picture);
});

function drag(target: Element, type: string, ...names: string[]) {
  const dataTransfer = new DataTransfer();
  for (const name of names) dataTransfer.items.add(new File([""], name));
  // It bubbles so that a listener on an element further out gets it too, and can be cancelled
  // because a drop target has to prevent the browser's own handling.
  target.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }));
}

/**
 * A locator is resolved anew at each use, so one constant serves all the tests below.
 */
const attached = page.getByRole("list", { name: "Attached documents" });

test("dropped documents are listed once until the next prompt, and a refusal is shown", async () => {
  const onDropDocuments = vi.fn(async (files: File[]) => ({
    fileNames: files.map(({ name }) => name),
  }));
  const chat = await renderChat({ onDropDocuments });
  const status = page.getByTestId("chat-drop-status");
  drag(chat.scrollArea, "dragenter", "a");
  await expect.element(status).toHaveTextContent("Drop to add it to this task");
  drag(chat.scrollArea, "drop", "a");
  // The first file is dropped a second time together with a new one, and the list still names it
  // once.
  drag(chat.scrollArea, "drop", "b", "a");
  await expect.element(attached).toHaveTextContent("ab");
  // Holds for the next drop only.
  onDropDocuments.mockRejectedValueOnce(new Error("Folders can't be added."));
  drag(chat.scrollArea, "drop", "c");
  await expect.element(status).toHaveTextContent("Folders can't be added.");
  // Puts a failure and a notice beside the refused drop, so the accessibility check sees all three
  // at once.
  await chat.update({ failure: "It crashed.", notice: "Retrying" });
  expect(await accessibilityViolations()).toEqual([]);
  await userEvent.type(chat.field, "Read them{Enter}");
  await expect.element(attached).not.toBeInTheDocument();
  // The prompt has cleared the list, but the refusal is checked only after the job has changed.
  await chat.update({ jobId: "other" });
  await expect.element(page.getByText("Folders can't be added.")).not.toBeInTheDocument();
});

test("an addition that ends after a change of job is not listed under the new job", async () => {
  const addition = Promise.withResolvers<{ fileNames: string[] }>();
  // The promise stays open, so the addition is still running when the job changes.
  const chat = await renderChat({ linkedFiles: true, onChooseDocument: () => addition.promise });
  await chat.field.fill("Kept");
  await button("Add to task").click();
  await page.getByRole("menuitem", { name: "Add a document" }).click();
  await expect.element(attached).toHaveTextContent("Adding…");
  await chat.update({ jobId: "other" });
  // The files went to the job that was left, so naming them here would be wrong.
  addition.resolve({ fileNames: ["a.pdf"] });
  await expect.element(attached).not.toBeInTheDocument();
  // No new store came with the other job, so the words in the field stay.
  await expect.element(chat.field).toHaveValue("Kept");
});

test("the placeholder follows the desk selection", async () => {
  const chat = await renderChat();
  const folder = { path: "drafts", documentCount: 2, countsTruncated: false };
  for (const [placeholder, selection] of [
    ["Send a message…", {}],
    ["Ask about this document…", { selectedDocuments: ["x/a.pdf"] }],
    ["Ask about these 2 documents…", { selectedDocuments: ["x/a.pdf", "b.pdf"] }],
    ["Ask about these selected items…", { selectedFolders: [folder] }],
  ] as const) {
    // Props from earlier rounds remain, so the last round has both documents and the folder
    // selected, as the line below the loop shows.
    await chat.update(selection);
    await expect.element(chat.field).toHaveAttribute("placeholder", placeholder);
  }
  await expect
    .element(page.getByText("Selected a.pdf, b.pdf, drafts/ · 2 documents"))
    .toBeInTheDocument();
});

test("the sample suggests what to ask once its first answer is complete", async () => {
  const chat = await renderChat({ sampleAgreement: true });
  const suggestion = button("Draft a tracked change");
  // Four states that are not a complete first answer: one still streaming, one that ends in a tool
  // call, one that was stopped, and one that follows a second question.
  for (const messages of [
    [QUESTION, answer(streaming("Thirty"))],
    [QUESTION, answer("Let me look.", toolCall("read"))],
    [QUESTION, answer("Thirty", { kind: "stopped" })],
    [QUESTION, message("q2", "user", "And?"), answer("Thirty days.")],
  ]) {
    await chat.update({ messages });
    // Looks once without waiting, because a locator's own lookup would fail when nothing is found.
    expect(suggestion.query()).toBeNull();
  }
  await chat.update({ messages: [QUESTION, answer(toolCall("read"), "Thirty days.")] });
  await expect.element(page.getByText("Answer available.")).toBeInTheDocument();
  await page.viewport(450, 270);
  suggestion.element().closest<HTMLElement>("[style]")!.style.width = "250px";
  const suggestions = page.elementLocator(suggestion.element().parentElement!).getByRole("button");
  // One distinct top edge means that the suggestions stay in a single row, even at a width of 250
  // pixels.
  expect(new Set(suggestions.elements().map((each) => each.getBoundingClientRect().top)).size).toBe(
    1,
  );
  // A suggestion is put into the field and not sent, with the caret behind it, so the person can
  // add to it first.
  await suggestion.click();
  await expect.element(chat.field).toHaveFocus();
  await userEvent.keyboard(" Now.{Enter}");
  expect(chat.onSend).toHaveBeenCalledWith(
    "Change the notice period in clause 5 to 60 days using tracked changes. Now.",
  );
});

test("whoever goes from button to button hears which question would be asked again", async () => {
  await renderChat({
    messages: [QUESTION, message("b", "assistant", "Yes."), message("r", "user", "And now?")],
    ...{ onRetryMessage: vi.fn(), onEditMessage: vi.fn() },
  });
  // The buttons bear the same names under each question, so only the description tells them apart.
  // The last of each belongs to the second question.
  for (const name of ["Retry", "Edit"]) {
    await expect.element(button(name).last()).toHaveAccessibleDescription("And now?");
  }
});

test("an error offers to ask again, and leads to the settings that it names", async () => {
  const [onRetryMessage, onOpenModelProviders] = [vi.fn(), vi.fn()];
  const failed = (text: string) => answer({ kind: "error", message: text });
  const chat = await renderChat({
    messages: [QUESTION, failed("The server broke off.")],
    ...{ onRetryMessage, onOpenModelProviders },
  });
  // The first is below the question, and shows only while that is pointed at.
  await button("Retry").nth(1).click();
  // The error's button passes on the id of the question before it, not that of the failed answer.
  expect(onRetryMessage).toHaveBeenCalledWith("q");
  await expect.element(button("Open Model providers")).not.toBeInTheDocument();

  // The button for the settings appears only because the error's text now contains their path.
  await chat.update({ messages: [QUESTION, failed(`Look under ${ADVANCED_SETTINGS_PATH}.`)] });
  await button("Open Model providers").click();
  expect(onOpenModelProviders).toHaveBeenCalledOnce();

  // What was asked later is another matter.
  const later = [message("r", "user", "And now?"), message("b", "assistant", "Yes.")];
  // With a later question in the chat, the error no longer offers a retry. What remains are the
  // buttons of the two questions themselves.
  await chat.update({ messages: [QUESTION, failed("No."), ...later] });
  const retries = button("Retry").elements();
  expect(retries.map((one) => one.closest("[data-testid]")?.getAttribute("data-testid"))).toEqual([
    "message-controls-q",
    "message-controls-r",
  ]);
});
