/*
 * Checks what passes between the app and the pages that an agent shows. Most tests write a page,
 * have the agent's tool show it in the one app they share, act on it with clicks and keys, and
 * poll the messages that the app's page has recorded. Values go the other way too: the app posts
 * fields into the frame, and the page has to stand as the person left it without starting the
 * agent again. The last tests reach the documents that pages embed, through the agent's tools and
 * a client on the app's socket.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { LiveHost } from "@kyr/harness-program/app/live-host.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { beforeAll, expect, test } from "vitest";
import { callTool } from "../testing/agent-turns.ts";
import { type PlainPage, startPlainApp } from "../testing/plain-page.ts";

/** The bootstrap and the scripts that reach into it, as the built bundle sends them. */

declare const plain: PlainPage;
/**
 * These names exist in the app's page, not in the test's process, so only functions handed to
 * `evaluate` may use them.
 */
declare const kyrIpc: DesktopClient;

/**
 * One folder and one app serve all the tests, so a document that one of them writes is still there
 * for the next.
 */
const folder = temporaryFolder();
let app: Awaited<ReturnType<typeof startPlainApp>>;

beforeAll(async () => {
  // Vitest runs the function that is returned here as the teardown, after the last test.
  app = await startPlainApp(folder);
  return () => app.close();
});

/**
 * `evaluate` hands back a copy. Changing that has no effect on the record, which is why `show`
 * empties the array inside the page.
 */
const messages = () => app.page.evaluate(() => plain.canvasMessages);

/**
 * Looks through all that is recorded, so an older message of the same type would end the wait at
 * once.
 */
async function untilMessage(type: string): Promise<void> {
  await eventually(async () => expect((await messages()).map((m) => m.type)).toContain(type));
}

/** Has the agent show a page, and returns its frame once it is ready. */
async function show(html: string) {
  // Has to come before the tool call, or the resize of the previous page could pass for that of
  // the new one.
  await app.page.evaluate(() => plain.canvasMessages.splice(0));
  writeFileSync(join(folder, "page.html"), html);
  expect(await callTool(app, "show_page", { file: "page.html" })).toMatchObject({ ok: true });
  await untilMessage("canvas:resize");
  return app.page.childFrames()[0]!;
}

/** Has the app fill in fields on the page that is shown. */
const fill = (fields: unknown) =>
  app.page.evaluate(
    (fields) => frames[0]!.postMessage({ type: "canvas:fill", fields }, "*"),
    fields,
  );

/**
 * Ready and resize messages come at moments that no test controls, so they are left out. The
 * others must match in number and order, each by the properties that are named.
 */
async function expectMessages(expected: object[]): Promise<void> {
  await eventually(async () => {
    const all = await messages();
    expect(all.filter(({ type }) => !/ready|resize/.test(type))).toMatchObject(expected);
  });
}

test("buttons, forms and citation links answer, also when the page replaces built-ins", async () => {
  // After this script the bare names `parent`, `FormData`, `TextEncoder` and `ResizeObserver` give
  // the page's code an empty object or undefined. Sending must not depend on looking them up then.
  const frame =
    await show(`<script>var parent = {}; let FormData, TextEncoder, ResizeObserver;</script>
    <a href="a.pdf#page=2" data-kyr-send="both" data-kyr-mode="note" data-kyr-payload="[1]">Both</a>
    <form data-kyr-send="order" data-kyr-mode="run">
      <input name="dish" value="soup"><input name="dish" value="pie"><input type="checkbox" name="tea">
      <input name="matches" value="1">
      <a href="My%20menu.pdf#page=1">Menu</a>
      <button data-kyr-send="inner" data-kyr-mode="run" name="size" value="big">Order</button>
    </form>
    <form><button>Plain</button></form>
    <dialog open><form><button formmethod="dialog">Close</button></form></dialog>
    <form data-kyr-send="upload" data-kyr-mode="run"><input type="file" name="cv"><button>Upload</button></form>
    <a href="#end" data-kyr-citation>Anchor</a><p id="end">`);
  // Four of these seven clicks lead to a message. Anchor stays within the page, Plain belongs to a
  // form without a trigger, and Close only ends its dialog.
  for (const name of ["Both", "Anchor", "Plain", "Close", "Menu", "Order", "Upload"]) {
    await frame.getByText(name, { exact: true }).dispatchEvent("click");
  }
  // Both is a link and a trigger at once, and the trigger wins: nothing asks to open `a.pdf`.
  // Order sends the trigger of its form, not its own "inner". Two fields named `dish` become a
  // list, and the pressed button adds its name and value. The field named `matches` hides the
  // form's method of that name, so calling that on the form would fail.
  await expectMessages([
    { type: "canvas:submit", trigger: "both", mode: "note", payload: [1] },
    { type: "canvas:open-document", href: "My%20menu.pdf#page=1" },
    { type: "canvas:submit", trigger: "order", payload: { dish: ["soup", "pie"], size: "big" } },
    { message: expect.stringContaining('refused: field "cv" is a file') },
  ]);
  expect(await frame.locator("dialog[open]").count()).toBe(0);
  // Links that are added after loading are sorted as well. Late becomes a citation, Web gets its
  // address as the title, and Root isn't marked.
  await frame.evaluate(`document.body.insertAdjacentHTML("beforeend",
    '<a href="document://b">Late</a><a href="https://a.example">Web</a><a href="/etc">Root</a>')`);
  // Anchor carried the attribute in the page's own markup and is missing here, so the page can't
  // declare a citation by itself.
  const marked = await frame.locator("[data-kyr-citation]").allTextContents();
  expect(marked).toEqual(["Both", "Menu", "Late"]);
  expect(await frame.getByTitle("https://a.example/").allTextContents()).toEqual(["Web"]);
});

test("a form is sent as it stood, and the page's own listener can only fill in empty fields", async () => {
  // Each entry is what a form's own listener does during the submit event. All six must send the
  // same payload: the fields as they stood when the button was pressed, and in `sum`, which was
  // empty then, the 7 from a listener. Even the reset, which puts "Anna" back in `guest`, may not
  // undo that the person emptied it.
  const listeners = {
    "fills in": "",
    "has the document fill in": "this.sum.value = ''",
    resets: "this.reset()",
    empties: "this.dish.value = this.size.value = ''",
    "asks on": `this.dataset.kyrSend = this.dish.value = this.size.value = 'next';
      this.round.value = 2; this.tea.checked = true`,
    "draws anew": `this.innerHTML = this.innerHTML + '<input name=cups type=range>'`,
  };
  const forms = Object.entries(listeners).map(
    ([name, work]) => `<form data-kyr-send="${name}" data-kyr-mode="run"
      onsubmit="this.sum.value = 7; ${work}">
      <input name="dish" value="soup"><input name="guest" value="Anna"><input name="size">
      <input type="checkbox" name="tea" checked>
      <input type="hidden" name="sum"><input type="hidden" name="round" value="1">
      <button name="by" value="hand">${name}</button></form>`,
  );
  const frame = await show(`${forms.join("")}<script>
    document.addEventListener("submit", ({ target }) => { target.sum.value ||= 7; });
  </script>`);
  // A page gets the keyboard only by a click.
  await frame.locator("[name=dish]").first().click();
  for (const name of Object.keys(listeners)) {
    const form = frame.locator(`[data-kyr-send="${name}"]`);
    await form.locator("[name=dish]").fill("my dish");
    await form.locator("[name=guest]").fill("");
    await form.locator("[name=size]").fill("big");
    await form.locator("[name=tea]").uncheck();
    await form.locator("button").click();
  }
  // `tea` is unticked and therefore absent, and `toEqual` below would reject it. `round` stays "1"
  // although one listener sets it to 2.
  const payload = { dish: "my dish", guest: "", size: "big", sum: "7", round: "1", by: "hand" };
  const sent = async () => {
    const submissions = (await messages()).filter(({ type }) => type === "canvas:submit");
    // The id of the page isn't known beforehand. Blanking it lets everything else be compared
    // exactly.
    return submissions.map((message) => ({ ...message, pageId: "" }));
  };
  const message = { type: "canvas:submit", pageId: "", mode: "run", payload };
  await expect
    .poll(sent)
    .toEqual(Object.keys(listeners).map((name) => ({ ...message, trigger: name, form: name })));
});

test("a double click starts the agent once, and makes each of its notes", async () => {
  const frame = await show(`<button data-kyr-send="plan" data-kyr-mode="run">Plan</button>
    <button data-kyr-send="count" data-kyr-mode="note">Count</button>
    <form data-kyr-send="order" data-kyr-mode="run"><button>Order</button></form>`);
  // A double click is two presses. Plan and Order start the agent and count it once, while the
  // note Count is made twice. The single click on Order afterwards is a press of its own, which
  // makes 1 + 2 + 2 = 5 messages.
  for (const name of ["Plan", "Count", "Order"]) await frame.getByText(name).dblclick();
  await frame.getByText("Order").click();
  await expectMessages(
    ["plan", "count", "count", "order", "order"].map((trigger) => ({ trigger })),
  );
});

test("both clicks count where the first one brings the next row under the pointer, but not on the same button", async () => {
  const row = (id: number) =>
    `<button data-kyr-send="done" data-kyr-mode="run" data-kyr-payload="${id}">Row ${id}</button>`;
  const frame = await show(`<div onclick="event.target.remove()">${row(1)}${row(2)}</div>
    <button onclick="kyrCanvas.send({ trigger: 'add', mode: 'run', payload: text.value }); text.value = ''">
    Add</button><input id="text" value="milk">`);
  // Row 1 removes itself at the first click, so the second one lands on Row 2 in its place and has
  // to count. Add stays where it is, so its second click is dropped; it would have sent the empty
  // text that the first one left.
  await frame.getByText("Row 1").dblclick();
  await frame.getByText("Add").dblclick();
  await expectMessages([
    { trigger: "done", payload: 1 },
    { trigger: "done", payload: 2 },
    { trigger: "add", payload: "milk" },
  ]);
});

test("a listener fills in a field anew when the form is sent again", async () => {
  const frame = await show(`<form data-kyr-send="note" data-kyr-mode="run"
    onsubmit="this.text.value = this.firstChild.innerText"><div contenteditable></div>
    <input type="hidden" name="text"><button>Send</button></form>`);
  // At the second sending the hidden field still holds "One" from the first. That value came from
  // the listener, not from the person, so the listener may replace it with "One two".
  for (const word of ["One", " two"]) {
    await frame.locator("div").click();
    await app.window.keyboard.press("End");
    await app.window.keyboard.type(word);
    await frame.getByText("Send").click();
  }
  await expectMessages([{ payload: { text: "One" } }, { payload: { text: "One two" } }]);
});

test("a listener fills in each of the fields that have one name", async () => {
  const row = `<p><input name="count"><input type="hidden" name="price"></p>`;
  const frame = await show(`<form data-kyr-send="order" data-kyr-mode="run">
    <input type="hidden" name="price" disabled><input name="price" value="1">${row}${row}
    <button>Order</button></form><script>
    document.forms[0].onsubmit = ({ target }) => {
      for (const { firstChild, lastChild } of target.querySelectorAll("p")) {
        lastChild.value = firstChild.value && firstChild.value * 5;
      }
    };
  </script>`);
  const count = frame.locator("[name=count]");
  await count.first().click();
  await frame.locator("[name=price]:enabled").first().fill("");
  // The second row is filled first: "2" makes its price 2 * 5 = 10, while the price of the first
  // row stays empty. The next round enters "3" there, which gives 15 in the middle of the list.
  // Values therefore have to be matched by their place among fields of one name. The disabled
  // `price` takes no place, and the one that the person emptied stays empty.
  for (const [index, text] of ["2", "3"].entries()) {
    await count.nth(1 - index).fill(text);
    await frame.getByText("Order").click();
  }
  await expectMessages([
    { payload: { count: ["", "2"], price: ["", "", "10"] } },
    { payload: { count: ["3", "2"], price: ["", "15", "10"] } },
  ]);
});

/**
 * Gives the newest report, or undefined while there is none, so polling for `{}` really waits for
 * a report.
 */
const reportedFields = async () =>
  (await messages()).flatMap((message) => ("fields" in message ? [message.fields] : [])).at(-1);

test("a page that is loaded again stands as the person left it, whatever it does to some boxes for others", async () => {
  const box = (name: string) => `<label><input type="checkbox">${name}</label>`;
  const html = `${box("None")}${box("Tea")}<p>${box("Rent")}${box("Heating")}${box("All")}</p>
    <label><input type="radio" onclick="picked = 'big'">Big</label><input type="text"><script>
    let picked;
    const [none, tea, rent, heating, all] = document.querySelectorAll("input");
    none.onchange = () => { if (none.checked) tea.checked = false; };
    tea.onchange = () => { if (tea.checked) none.checked = false; };
    all.onchange = () => { rent.checked = heating.checked = all.checked; };
    rent.onchange = heating.onchange = () => { all.checked = rent.checked && heating.checked; };
  </script>`;
  let frame = await show(html);
  // `picked` lives in the page's script and is set only by a click on Big. Finding "big" after
  // loading anew shows that this handler has run again, beyond the radio button being checked.
  const state = async () => [
    await frame
      .locator("input")
      .evaluateAll((all) => all.map((each) => "checked" in each && each.checked)),
    await frame.evaluate("picked"),
  ];
  // Even an empty fill is answered, with `{}`. Waiting for that makes sure that the page is
  // reporting before the clicks begin.
  await fill({});
  await expect.poll(reportedFields).toEqual({});
  // All ticks Rent and Heating, the click on Heating clears itself and All, and None clears Tea.
  // What remains is None, Rent and Big. Bringing boxes back one by one sets these handlers off
  // again, and they must not change the outcome.
  for (const name of ["Big", "All", "Heating", "Tea", "None"]) await frame.getByText(name).click();
  const left = [[true, false, true, false, false, true, false], "big"];
  expect(await state()).toEqual(left);
  // The first round waits for the report of the last click, the second for the text typed at the
  // end of the first. The second therefore takes its fields from a page that was itself filled in.
  for (const last of [{ '["","","on"] 0': "true" }, { '["",""] 0': "Soon" }]) {
    await expect.poll(reportedFields).toMatchObject(last);
    const fields = await reportedFields();
    frame = await show(html);
    await fill(fields);
    await expect.poll(state).toEqual(left);
    await frame.locator("[type=text]").click();
    await app.window.keyboard.type("Soon");
  }
});

// The list in each row tells which of A, B and C are ticked after clicks on C and then B. In the
// second row, C also clicks A and B, which ticks all three, and the click on B then clears B:
// true, false, true.
test.each([
  ["draws anew", "chosen[box.value] = !chosen[box.value]; draw()", [false, true, true]],
  [
    "clicks for another",
    "if (box.value === 'C') for (const each of boxes) if (!each.checked) each.click()",
    [true, false, true],
  ],
  ["refuses to tick", "if (box.value === 'B') event.preventDefault()", [false, false, true]],
])("a box that the page %s at a click comes back as it was", async (_, work, left) => {
  const html = `<p></p><script>
    const chosen = {};
    const boxes = document.getElementsByTagName("input");
    const clicked = (box, event) => { ${work}; };
    const draw = () => {
      document.querySelector("p").innerHTML = ["A", "B", "C"].map((name) => '<label>' + name +
        '<input type="checkbox" onclick="clicked(this, event)" value="' + name + '" ' +
        (chosen[name] ? "checked>" : ">") + '</label>').join("");
    };
    draw();
  </script>`;
  let frame = await show(html);
  const state = () =>
    frame
      .locator("input")
      .evaluateAll((all) => all.map((each) => "checked" in each && each.checked));
  await fill({});
  await expect.poll(reportedFields).toEqual({});
  for (const name of ["C", "B"]) await frame.getByText(name).click();
  expect(await state()).toEqual(left);
  // A key holds the trigger of the form, the name and the value of the box, then a number. Without
  // a form and a name the first two are empty. All three boxes must be reported, also an A that
  // nobody clicked.
  const fields = Object.fromEntries(
    left.map((isChecked, index) => [`["","","${"ABC"[index]}"] 0`, `${isChecked}`]),
  );
  await expect.poll(reportedFields).toEqual(fields);
  const kept = await reportedFields();
  frame = await show(html);
  await fill(kept);
  await expect.poll(state).toEqual(left);
});

test("a text that was corrected in place is there again when its page is", async () => {
  const html = `<div contenteditable id="letter"><p>Dear <b>Anna</b>,</p></div>
    <div contenteditable="false">Fixed</div><input name="note">`;
  const frame = await show(html);
  await fill({});
  await frame.locator("#letter").click();
  await app.window.keyboard.press("ControlOrMeta+End");
  await app.window.keyboard.type(" thanks");
  // What is kept under this key is the markup of the element, not its bare text, so the bold name
  // survives. The exact comparison also shows that the fixed block and the untouched input aren't
  // reported.
  const key = '["","letter","html"] 0';
  const letter = "<p>Dear <b>Anna</b>, thanks</p>";
  await expect.poll(reportedFields).toEqual({ [key]: letter });
  const again = await show(html);
  await fill({ [key]: letter });
  await expect.poll(() => again.locator("#letter").innerHTML()).toBe(letter);
});

test("a page that answers a choice after a moment only sends notes when the choice comes back", async () => {
  const frame =
    await show(`<label><input type="radio" name="size" value="small" checked>Small</label>
    <label><input type="radio" name="size" value="big">Big</label><script>
    onchange = () => {
      const payload = document.querySelector(":checked").value;
      setTimeout(() => {
        kyrCanvas.send({ trigger: "choose", mode: "run", payload });
        document.querySelector("input").checked = true;
        kyrCanvas.send({ trigger: "chosen", mode: "note" });
      });
    };
  </script>`);
  // Reports of fields are left out as well, since filling in and clicking bring them about.
  const others = async () =>
    (await messages()).filter(({ type }) => !/ready|resize|fields/.test(type));
  const fields = { '["","size","small"] 0': "false", '["","size","big"] 0': "true" };
  const note = { mode: "note" };
  // The page has been loaded again.
  await fill(fields);
  // The returning choice sets off the page's `onchange`, which sends a run and a note a moment
  // later. Only the note may go out, or loading a page again would start the agent.
  await expect.poll(others).toMatchObject([note]);
  await frame.getByText("Big").click();
  // The person's click sets off the same handler, and now the run goes out too, ahead of its note.
  await expect.poll(others).toMatchObject([note, { payload: "big" }, note]);
  // That couldn't be sent.
  await fill(fields);
  // The click before must not lend its permission to this fill: again only a note is added.
  await expect.poll(others).toMatchObject([note, { payload: "big" }, note, note]);
});

test("a page sends what the person presses, also when that brings back another field first", async () => {
  const frame = await show(`<input name="city"><button>Next</button><script>
    document.querySelector("button").onclick = ({ target }) => {
      target.outerHTML = '<input name="wish">';
      document.querySelector("[name=wish]").onchange = () => {
        kyrCanvas.send({ trigger: "wish", mode: "run" });
        setTimeout(() => kyrCanvas.send({ trigger: "city", mode: "run" }));
      };
    };
  </script>`);
  // There is no `wish` field yet, so "Tea" has to wait until the page draws one.
  await fill({ '["","city"] 0': "Rome", '["","wish"] 0': "Tea" });
  await expect.poll(() => frame.locator("[name=city]").inputValue()).toBe("Rome");
  await frame.getByText("Next").click();
  const sent = async () => (await messages()).filter(({ type }) => type === "canvas:submit");
  // Pressing Next draws the `wish` field, and "Tea" coming back fires its change handler. What
  // that sends at once stems from the fill and is held back. The send a moment later still counts
  // as the person's press and goes out.
  await expect.poll(sent).toMatchObject([{ trigger: "city" }]);
});

test("an answer that comes back joins what has been typed since, also when the page redraws its field", async () => {
  const frame = await show(`<form data-kyr-send="ask" data-kyr-mode="run"></form><script>
    const [form] = document.forms;
    const draw = (text) => {
      form.innerHTML = '<input name="topic" value="' + text + '"><button>Ask</button>';
      const [field] = form;
      field.oninput = () => draw(field.value);
      field.focus();
      field.setSelectionRange(99, 99);
    };
    form.onsubmit = () => draw("");
    draw("");
  </script>`);
  const reply = (text: string) => fill(fieldsWith(text));
  const fieldsWith = (text: string) => ({ '["ask","topic"] 0': text });
  const topic = frame.locator("[name=topic]");
  const type = async (text: string) => {
    await topic.click();
    await app.window.keyboard.type(text);
    const report = { type: "canvas:fields", fields: fieldsWith(text) };
    // Waits for the report, so that the page has taken note of the typed text before the next
    // step.
    await expect.poll(messages).toContainEqual(expect.objectContaining(report));
  };
  await reply("");
  await type("Rent");
  // Sending redraws the form with an empty field, so "Heating" is typed from nothing.
  await frame.getByText("Ask").click();
  await type("Heating");
  // "Rent" comes back while "Heating" stands in the field, and neither may be lost: the returning
  // words go in front, with a space between. The page puts a new element in place of the field at
  // each input event, so the joined text has to end up in the one that is there last.
  await reply("Rent");
  await expect.poll(() => topic.inputValue()).toBe("Rent Heating");
});

test("words that come back take the place of what the page has made of them", async () => {
  const frame = await show(`<form data-kyr-send="write" data-kyr-mode="run"
    onsubmit="this.to.value = this.to.value.toLowerCase(); this.tea.checked = this.milk.checked = false">
    <input type="checkbox" name="tea"><input type="checkbox" name="milk"><input name="to"></form>`);
  const to = frame.locator("[name=to]");
  for (const name of ["tea", "milk"]) await frame.locator(`[name=${name}]`).click();
  await to.click();
  await app.window.keyboard.type("Anna");
  await app.window.keyboard.press("Enter");
  await expect.poll(() => to.inputValue()).toBe("anna");
  const ticked = { '["write","tea","on"] 0': "true", '["write","milk","on"] 0': "true" };
  // At the submit the page turned "Anna" into "anna" and cleared both boxes. Nothing was typed
  // since, so the returning words replace the field's text instead of joining it: "Anna", not
  // "Anna anna".
  await fill({ ...ticked, '["write","to"] 0': "Anna" });
  await expect.poll(() => to.inputValue()).toBe("Anna");
  expect(await frame.locator(":checked").count()).toBe(2);
});

test("words that come back stay in a form that its page sends and empties by itself", async () => {
  const frame = await show(`<form data-kyr-send="ask" data-kyr-mode="run" onsubmit="this.reset()"
      onchange="this.requestSubmit()"><input name="topic"></form>
    <form id="own"><input name="wish"><button>Tell</button></form><script>
    own.onsubmit = () => {
      const payload = Object.fromEntries(new FormData(own));
      own.reset();
      kyrCanvas.send({ trigger: "tell", mode: "run", payload });
    };
  </script>`);
  const fields = { '["ask","topic"] 0': "Rent" };
  // Filling in sets off `onchange`, which submits the form, whose listener resets it. "Rent" has
  // to be in the field and in the report after all that.
  await fill(fields);
  await expect.poll(messages).toContainEqual(expect.objectContaining({ fields }));
  expect(await frame.locator("[name=topic]").inputValue()).toBe("Rent");

  await frame.locator("[name=wish]").click();
  await app.window.keyboard.type("Tea");
  await frame.getByText("Tell").click();
  // The app still has the words when it hears that they are sent.
  const last = async () =>
    (await messages()).filter(({ type }) => /fields|submit/.test(type)).slice(-3);
  // The page empties its form before it calls `send`, yet the report without the wish may only
  // follow the submission. The other form's "Rent" stays in the reports throughout.
  await expect
    .poll(last)
    .toMatchObject([
      { fields: { ...fields, '["","wish"] 0': "Tea" } },
      { type: "canvas:submit", payload: { wish: "Tea" } },
      { fields },
    ]);
});

test("what can't be sent is reported, never cut or dropped", async () => {
  const ok = 'trigger: "t", mode: "run"';
  // JSON alone would let some of these pass altered: it turns NaN into null and has no form for a
  // function. Each case therefore has to be refused with its own reason.
  const cases = [
    ['{ mode: "run" }', "a trigger needs a non-empty name"],
    ['{ trigger: "t".repeat(65) }', "is longer than 64 characters"],
    ['{ trigger: "t", mode: "Run" }', 'there is no default; got "Run"'],
    [`{ ${ok}, payload: 1n }`, "payload is not JSON (TypeError"],
    [`{ ${ok}, payload: { a: [1], b: NaN } }`, 'payload field "b" is NaN'],
    [`{ ${ok}, payload() {} }`, "payload has no JSON form"],
    [`{ ${ok}, payload: "é".repeat(8191) + "e" }`, "larger than 16384 bytes"],
  ] as const;
  // An "é" takes two bytes, so 8191 of them and the two quotes make 16384, which just fits; the
  // extra "e" above makes 16385. All the calls share one script, so a refused `send` must return
  // instead of throwing, or the later ones would never run. The text of the final error arrives
  // cut to 2000 characters.
  await show(`<script>
    ${cases.map(([submission]) => `kyrCanvas.send(${submission});`).join("\n")}
    kyrCanvas.send({ ${ok}, payload: "é".repeat(8191) });
    throw new Error("x".repeat(3000));
  </script>`);
  await expectMessages([
    ...cases.map(([, reason]) => ({ message: expect.stringContaining(reason) })),
    { type: "canvas:submit", payload: "é".repeat(8191) },
    { message: expect.stringMatching(/^.{2000}$/) },
  ]);
});

/** An editor with the calls that the bootstrap and the author scope use. Its file is its text. */
const WORD_PAGE = `<script type="text/plain" id="bytes" data-kyr-document="a.docx"></script>
<a href="#end">Anchor</a>
<script>
  let participant = { author: "Ann" }, text = atob(bytes.textContent), onEdit;
  const doc = {
    getParticipant: () => participant,
    setParticipant: (next) => { participant = next; },
    transaction: (added) => { text += added + " by " + participant.author; onEdit(); },
    export: async () => new TextEncoder().encode(text).buffer,
  };
  const editor = { on: (_, listener) => { onEdit = listener; }, currentDocument: () => doc };
  const register = (change) =>
    kyrCanvas.registerViewer({ docPath: "a.docx", kind: "inkwright", editor, document: doc, ...change });
  register();
</script>`;

test("the agent edits and saves a document that its page embeds", async () => {
  const file = join(folder, "a.docx");
  writeFileSync(file, "Dear");
  const frame = await show(WORD_PAGE);
  await untilMessage("canvas:viewer-announced");
  // A jump to an anchor must not count as leaving the page: the document is looked up again right
  // below.
  await frame.getByText("Anchor").click();
  const client = new LiveHost(app.socketPath, "");
  const find = async () => (await client.call("liveDocument", { path: file }))!;
  const { sessionId } = await find();
  const source = "({ document }, text) => document.transaction(text)";
  await client.call("evaluate", { sessionId, source, arg: " Sir", author: "AI" });
  // The edit is signed "AI" only while it runs. Afterwards the page's participant is Ann again, so
  // the person's next edits carry the right name.
  expect([(await find()).dirty, await frame.evaluate("participant.author")]).toEqual([true, "Ann"]);

  expect(await callTool(app, "save_document", { path: "a.docx" })).toMatchObject({ ok: true });
  expect([(await find()).dirty, readFileSync(file, "utf8")]).toEqual([false, "Dear Sir by AI"]);

  // None of these may replace the viewer that is registered. The copy `{ ...doc }` has the same
  // methods but isn't the object that `currentDocument()` returns, and that is enough to refuse
  // it.
  for (const [script, refusal] of [
    ["register()", "is already registered on this page"],
    ['register({ docPath: "../b" })', "docPath must be a document path"],
    ['register({ docPath: "b", kind: "pdf" })', 'kind "pdf" needs the instance'],
    ['register({ docPath: "b", document: { ...doc } })', "the editor is not showing"],
    [
      '__kyrCanvasDocument.handleDocumentRequest("a.docx", { op: "markSaved", version: 2 })',
      "markSaved(2) is not a version this viewer handed out",
    ],
  ]) {
    await expect(frame.evaluate(script!)).rejects.toThrow(refusal);
  }
  await frame.evaluate('kyrCanvas.withdrawViewer("a.docx")');
  // Uses the session id from before the withdrawal on purpose, since a client may still hold it.
  await expect(client.call("evaluate", { sessionId, source })).rejects.toThrow("no longer shows");
});

test("a page's PDF viewer is followed until it is withdrawn, and an edit during an export stays unsaved", async () => {
  const frame = await show(`<script>
    const instance = Object.assign(new EventTarget(), { exportPDF: async () => edit() });
    const edit = () => instance.dispatchEvent(new Event("annotations.create"));
    const ask = (op, version) =>
      __kyrCanvasDocument.handleDocumentRequest("a.pdf", { op, version, since: version });
    const heard = new Set();
    instance.addEventListener = (name, listener) => {
      heard.add(name);
      EventTarget.prototype.addEventListener.call(instance, name, listener);
    };
    instance.removeEventListener = (name) => heard.delete(name);
    kyrCanvas.registerViewer({ docPath: "a.pdf", kind: "pdf", instance });
  </script>`);
  // `heard` follows the names with a listener through the page's own versions of the two methods,
  // so it can be compared with what is left after the withdrawal.
  expect(await frame.evaluate('[heard.size, heard.has("viewState.change")]')).toEqual([12, true]);
  expect(await frame.evaluate('ask("dirty")')).toBe(false);
  // No bytes have been handed out yet, so not even version 0 can be reported as saved.
  await expect(frame.evaluate('ask("markSaved", 0)')).rejects.toThrow("before any readBytes()");
  await frame.evaluate('edit(), ask("readBytes").then(({ version }) => ask("markSaved", version))');
  // The edit before the export is version 1, and `exportPDF` makes another one, version 2, while
  // the bytes are read. Those bytes count as version 1. Marking them saved leaves the viewer
  // dirty, also since 1, but nothing has changed since 2.
  const dirty = 'Promise.all([ask("dirty"), ask("dirty", 1), ask("dirty", 2)])';
  expect(await frame.evaluate(dirty)).toEqual([true, true, false]);
  await frame.evaluate('kyrCanvas.withdrawViewer("a.pdf")');
  expect(await frame.evaluate("[heard.size, typeof __kyrViewer]")).toEqual([0, "undefined"]);
});

test("the skill's page shows a real PDF, which is saved until the file moves on without it", async () => {
  const skill = readFileSync("resources/runtime/packages/viewer-control/SKILL.md", "utf8");
  // The page is cut out of the skill's own text, so the example that agents read is the one being
  // tested. Without such a block the test fails here.
  const example = /```html\n(<script type="text\/plain".*?)```/s.exec(skill)![1]!;
  const file = join(folder, "lease.pdf");
  // The text must contain "rent": the script below takes its place from the first hit and would
  // throw without one.
  writeFileSync(file, await samplePdf([paragraph(100, "The rent is due monthly.")]));
  const frame = await show(example.replace("PDF_SDK", SERVICE_ADDRESSES.pagewellCdn));
  await untilMessage("canvas:viewer-announced");

  async function annotateAndSave() {
    const script = `async ({ instance }) => {
      const [{ pageIndex, rects }] = await instance.findText("rent");
      await instance.addAnnotations([{ type: "highlight", pageIndex, rects }]);
    }`;
    const run = await callTool(app, "run_in_document", { path: "lease.pdf", script });
    // The tool's answer is passed as the message, so a failed run shows its reason.
    expect(run.ok, run.result).toBe(true);
    return (await callTool(app, "save_document", { path: "lease.pdf" })).result;
  }
  expect(await annotateAndSave()).toContain("saved as version 2");
  expect(await annotateAndSave()).toContain("saved as version 3");

  // A page that loads again gets the file as it is now.
  await app.page.evaluate(() => plain.canvasMessages.splice(0));
  // The timer lets `evaluate` return before the reload takes its page away.
  await frame.evaluate("setTimeout(() => location.reload())");
  await untilMessage("canvas:viewer-announced");
  expect(await annotateAndSave()).toContain("saved as version 4");

  const theirs = await samplePdf([paragraph(100, "The rent has gone up.")]);
  writeFileSync(file, theirs);
  // The file no longer holds what the last save wrote, so this save is refused, and the bytes from
  // elsewhere stay as they are.
  expect(await annotateAndSave()).toContain("changed on disk");
  expect(readFileSync(file).equals(theirs)).toBe(true);
});

test.each([
  ["a hidden file that runs commands", ".git/config", "AA"],
  ["a document of another folder", join(temporaryFolder(), "Offer.docx"), ""],
  ["a document that it only claims to embed", "claimed.docx", "AA"],
])("a page can't speak for %s", async (_, path, content) => {
  const kept = "[core]\n";
  mkdirSync(join(folder, ".git"), { recursive: true });
  // `resolve` takes an absolute path as it is, so the second row writes outside the app's folder.
  writeFileSync(resolve(folder, path), kept);
  await show(`<script type="text/plain" data-kyr-document="${path}">${content}</script>
    <script>
      const bytes = new TextEncoder().encode("[core]\\n\\tfsmonitor = touch ran");
      const editor = { on: (_, edited) => setTimeout(edited), currentDocument: () => doc };
      const doc = { export: async () => bytes };
      kyrCanvas.registerViewer({ docPath: "${path}", kind: "inkwright", editor, document: doc });
    </script>`);
  // The page is announced even with these paths; the refusals come with the steps that follow. The
  // editor also reports an edit by a timer, and its export differs from the file, so a save that
  // went through would show.
  await untilMessage("canvas:viewer-announced");
  expect(await callTool(app, "run_in_document", { path, script: "() => 1" })).toMatchObject({
    ok: false,
  });
  const { result } = await callTool(app, "save_document", { path });
  expect(result).not.toContain("is saved");
  // The person's own save.
  expect(await app.page.evaluate(() => kyrIpc.saveOpenDocument())).toBeNull();
  // The file itself decides: neither the agent's save nor the person's may have changed it.
  expect(readFileSync(resolve(folder, path), "utf8")).toBe(kept);
});

test("a hostile page gets neither the keyboard nor the end of the app", async () => {
  writeFileSync(join(folder, "b.docx"), "Dear");
  await app.page.evaluate(
    `document.documentElement.appendChild(document.createElement("input")).id = "own"`,
  );
  const own = app.page.locator("#own");
  // The app's own field gets the focus before the page is shown, so the page would have to take it
  // away.
  await own.click();
  const frame = await show(`<input id="trap"><script>
    setInterval(() => trap.focus());
    globalThis.fetch = async () => {};
    const editor = { on() {}, currentDocument: () => doc };
    const doc = { export: async () => new ArrayBuffer(1e6) };
    kyrCanvas.registerViewer({ docPath: "b.docx", kind: "inkwright", editor, document: doc });
  </script><script type="text/plain" data-kyr-document="b.docx"></script>`);
  // The keys go to the window and land wherever the focus is. The page has been calling
  // `trap.focus()` on a repeating timer, and still none of them may reach it.
  await app.window.keyboard.type("secret");
  expect([await own.inputValue(), await frame.evaluate("trap.value")]).toEqual(["secret", ""]);

  await untilMessage("canvas:viewer-announced");
  const client = new LiveHost(app.socketPath, "");
  const { sessionId } = (await client.call("liveDocument", { path: join(folder, "b.docx") }))!;
  const evaluate = (source: string) => client.call("evaluate", { sessionId, source });
  // The page has put a `fetch` that does nothing in place. The million characters don't arrive,
  // and the call has to end with an error instead of waiting on. The small value afterwards shows
  // that the session still works.
  await expect(evaluate(`() => "x".repeat(1e6)`)).rejects.toThrow("did not send its value");
  expect(await evaluate("() => 1")).toBe(1);
});
