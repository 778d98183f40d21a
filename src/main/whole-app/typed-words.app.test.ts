/*
 * Checks that words a person has typed but not sent survive whatever happens to the page or the
 * app. One test covers the chat's fields through the floating chat, a switch of task, a reload, a
 * kill and a save that fails. Another fills in an agent's HTML page and follows which words come
 * back when it is opened again, and which are dropped once sent. The last one has two running
 * windows with a draft each. Saving and refilling happen in the background, so most checks poll,
 * and the app is killed only after the words are seen on disk.
 */
import { once } from "node:events";
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { sitDown } from "../testing/person.ts";
import { clickToLeave } from "../testing/running-app.ts";
import { sitDownSignedIn } from "../testing/shared-person.ts";

declare const kyrIpc: DesktopClient;

test("what a person has typed is in every page, after another task, a reload and a killed app", async () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, "notes.md"), "Owls");
  const person = await sitDown(folder);
  const { button, chat, message } = person;
  // The page is looked up on each call, since the app behind person.app is replaced by a restart.
  const page = () => person.app.page;
  const editor = (name: string) => chat().getByRole("textbox", { name });
  await person.signIn();
  const model = await person.connectScriptedModel();
  // The scripted answer is set before the message that sets it off is sent.
  model.answer("First", 'call open_document {"path":"notes.md"}', "say One.");
  await person.startJob("First");
  await chat().getByText("One.").waitFor();
  await chat().getByTestId("message-user:1").hover();
  await chat().getByRole("button", { name: "Edit" }).first().click();
  await editor("Edit message").fill("First, but shorter");
  // The call to ask leaves a question open in the chat, so three fields hold unsent words at once:
  // the edited message, the answer and the next message.
  model.answer("Second", 'call ask {"question":"Who is it for?"}', "say Done.");
  await person.ask("Second");
  await editor("Who is it for?").fill("For Anna, and");
  await message().fill("Half a message 😀");

  // The floating chat shows the same fields.
  await button(/^Hide the chat/).click();
  const overlay = await person.overlay();
  await overlay.getByTestId("chat-pill").click();
  const floating = overlay.getByRole("textbox", { name: "Message", exact: true });
  await expect.poll(() => floating.inputValue()).toBe("Half a message 😀");
  // The caret goes behind the existing words first, so that the new ones are added at the end.
  await floating.press("End");
  await floating.pressSequentially(" more");
  const shown = (name: string) => overlay.getByRole("textbox", { name }).inputValue();
  await expect.poll(() => shown("Who is it for?")).toBe("For Anna, and");
  expect(await shown("Edit message")).toBe("First, but shorter");
  await button(/^Dock the chat/).click();
  await expect.poll(() => message().inputValue()).toBe("Half a message 😀 more");

  await button("New task").first().click();
  await button(/^Open a folder/).click();
  // The new task has a draft of its own. Going back to First must show First's words, and this
  // request must still be there at the end of the restarts.
  await message().fill("A long request");
  await page().getByRole("button", { name: "First" }).first().click();
  await expect.poll(() => message().inputValue()).toBe("Half a message 😀 more");

  // The listener is set up before the reload, because a navigation that is over by then would be
  // missed. The filter leaves out the window's other frames.
  const reloaded = person.app.window.waitForEvent("framenavigated", (frame) => frame === page());
  await page().evaluate(() => location.reload());
  await reloaded;
  await page().getByRole("button", { name: "First" }).first().click();
  await expect.poll(() => editor("Who is it for?").inputValue()).toBe("For Anna, and");
  await editor("Who is it for?").fill("For Anna, and Ben");
  await person.look("answer");

  const { process: app, userData } = person.app;
  const words = join(userData, "harness/state/sessions/drafts");
  const saved = () =>
    readdirSync(words)
      .filter((name) => name.endsWith(".json"))
      .map((name) => readFileSync(join(words, name), "utf8"));
  // SIGKILL gives the app no chance to save on its way out, so the last words must be on disk
  // before it is sent.
  await expect.poll(() => saved().join()).toContain("For Anna, and Ben");
  app.kill("SIGKILL");
  await once(app, "exit");
  await person.restart();
  // With its question gone, the answer moves into the message field, ahead of what was there and
  // set off by a blank line.
  await page().getByRole("button", { name: "First" }).first().click();
  // Nobody waits for the answer any more.
  await expect
    .poll(() => message().inputValue(), { timeout: 20_000 })
    .toBe("For Anna, and Ben\n\nHalf a message 😀 more");
  expect(await editor("Edit message").inputValue()).toBe("First, but shorter");
  await person.look("restarted");
  await button("New task").first().click();
  await button(/^Open a folder/).click();
  await expect.poll(() => message().inputValue()).toBe("A long request");

  // What can't be saved is asked about before the app ends.
  const { window, process: last } = person.app;
  // A plain file takes the place of the drafts folder, so no draft can be written inside it.
  rmSync(words, { recursive: true });
  writeFileSync(words, "");
  await message().fill("A longer request");
  const close = () => window.getByRole("button", { name: "Close", exact: true }).click();
  const question = window.getByRole("alertdialog", { name: "Save changes to your messages?" });
  await close();
  await question.getByRole("button", { name: "Cancel" }).click();
  // Without this wait the next check could find the first question, still closing, and pass
  // without a second one.
  await question.waitFor({ state: "detached" });
  await close();
  await question.waitFor();
  // The obstacle goes away while the question is open, so that Save can succeed.
  rmSync(words);
  // The app may exit as soon as the click lands, so the listener comes first. Code 0 with no
  // signal means that it ended by itself.
  const hasEnded = once(last, "exit");
  await clickToLeave(question.getByRole("button", { name: "Save" }));
  expect(await hasEnded).toEqual([0, null]);
  await person.restart();
  await button(/^Open a folder/).click();
  await expect.poll(() => message().inputValue()).toBe("A longer request");
});

test("what is filled in on an agent's page stays until the agent has it", async () => {
  const folder = temporaryFolder();
  // The page is made of awkward cases. The first form removes itself when sent, and #second
  // belongs to the form "more" though it stands outside it. The script picks values after the HTML
  // is parsed, replaces one step by the next, redraws the seats from an array, and empties its
  // fields right after sending. The last form resets itself, which brings back "Rent" as its
  // topic.
  writeFileSync(
    join(folder, "form.html"),
    `<form data-kyr-send="order" data-kyr-mode="run" onsubmit="this.remove()">
      <input name="dish"><label><input type="checkbox" name="tea">Tea</label>
      <select name="size"><option>small<option>big</select><button>Order</button>
    </form>
    <form data-kyr-send="order" data-kyr-mode="run" id="more"></form>
    <input name="dish" id="second" form="more">
    <textarea id="remark"></textarea> <button data-kyr-send="help" data-kyr-mode="note">Help</button>
    <label>Price <input id="price" type="number"></label> <input id="guest">
    <label><input type="checkbox" id="bread">Bread</label> <select id="wine"></select>
    <output></output>
    <p id="step"><input name="who">
      <input type="radio" name="pick" value="tea"><input type="radio" name="pick" value="milk"></p>
    <button id="next">Next</button>
    <input id="wish"> <input id="cups" type="number"> <button id="tell">Tell</button>
    <p id="tables"></p> <button id="add">Add</button>
    <form data-kyr-send="ask" data-kyr-mode="run" onsubmit="this.reset()">
      <input name="topic" value="Rent"><input name="detail"><button>Ask</button>
    </form>
    <script type="text/plain" data-kyr-document="notes.md"></script>
    <script>
      tell.onclick = () => {
        kyrCanvas.send({ trigger: "tell", mode: "run", payload: { wish: wish.value, cups: +cups.value } });
        wish.value = cups.value = "";
      };
      const seats = [""];
      const draw = () => {
        tables.innerHTML = seats.map((each) => '<input name="seat" value="' + each + '">').join("");
      };
      tables.oninput = ({ target }) => { seats[[...tables.children].indexOf(target)] = target.value; };
      add.onclick = () => { seats.push(""); draw(); };
      draw();
      next.onclick = () => {
        step.innerHTML = '<input name="why"><input type="radio" name="pick" value="rice">' +
          '<input type="radio" name="pick" value="bread">';
      };
      guest.value = "Anna";
      bread.checked = true;
      for (const each of ["white", "red", "none"]) wine.add(new Option(each));
      wine.value = "red";
      price.oninput = () => { document.querySelector("output").value = price.value * 2; };
      price.onchange = () =>
        kyrCanvas.send({ trigger: "price", mode: "note", payload: { price: price.value } });
    </script>
    <a href="/home/anna/Offer.docx">Offer</a> <a href="">Again</a>`,
  );
  writeFileSync(join(folder, "notes.md"), "Owls");
  const person = await sitDownSignedIn(folder);
  const model = await person.connectScriptedModel();
  const show = 'call show_page {"file":"form.html"}';
  model.answer("Show it", show, 'call open_document {"path":"notes.md"}', "say Shown.");
  await person.startJob("Show it");
  await person.chat().getByText("Shown.").waitFor();
  const tab = (name: string) => person.app.page.getByRole("tab", { name });
  const frame = () => person.app.page.frameLocator("[data-testid=canvas-frame]");
  // Reads the fields in the order in which the expected lists name them, with the computed output
  // last.
  const filled = async () => [
    await frame().locator("[name=dish]").first().inputValue(),
    await frame().locator("#second").inputValue(),
    await frame().locator("[name=tea]").isChecked(),
    await frame().locator("[name=size]").inputValue(),
    await frame().locator("#remark").inputValue(),
    await frame().locator("#guest").inputValue(),
    await frame().locator("#bread").isChecked(),
    await frame().locator("#wine").inputValue(),
    await frame().locator("output").textContent(),
  ];
  // The 14 is not typed by anyone: the page's own input handler doubles the price of 7.
  const all = ["Soup", "Soup", true, "big", "No salt", "Anna", false, "white", "14"];

  await tab("form.html").click();
  // A page gets the keyboard only by a click.
  await frame().locator("[name=dish]").first().click();
  for (const dish of await frame().locator("[name=dish]").all()) {
    await dish.pressSequentially("Soup");
  }
  await frame().getByText("Tea").click();
  // One step down from "small" is "big".
  await frame().locator("[name=size]").press("ArrowDown");
  await frame().locator("#price").pressSequentially("7");
  await frame().locator("#remark").pressSequentially("No salt");
  // The page's script has chosen these, and the person chooses what the page itself begins with.
  await frame().getByText("Bread").click();
  // One step up from "red" is "white", the first option. Bread and wine now stand as the bare HTML
  // would have them, so a refill has to beat the script's choices.
  await frame().locator("#wine").press("ArrowUp");
  await frame().getByText("Help").click();
  // Neither link may take the page away: the first points to a file, and an empty href would
  // normally load the same page again.
  for (const name of ["Offer", "Again"]) await frame().getByText(name).click();
  expect(await filled()).toEqual(all);
  await tab("notes.md").click();
  await tab("form.html").click();
  await expect.poll(filled).toEqual(all);
  await person.look("form");

  await person.restart();
  await person.app.page.getByRole("button", { name: "Show it" }).first().click();
  // The document is opened before the page this time, so the page is the one left on screen.
  model.answer("Once more", 'call open_document {"path":"notes.md"}', show, "say There.");
  await person.ask("Once more");
  await expect.poll(filled).toEqual(all);
  await person.chat().getByText("There.").waitFor();

  // Sending the order runs the form's onsubmit, which removes the form and its fields from the
  // page.
  await frame().getByText("Order").click();
  // Collects the saved texts of the first agent listed. An empty text turns into an empty list,
  // which flatMap drops.
  const kept = () =>
    person.app.page.evaluate(async () => {
      const [agent] = await kyrIpc.listAgents();
      return Object.values(await kyrIpc.readWords(agent!.id)).flatMap(({ text }) => text || []);
    });
  // Outside the two quoted words no capital S is allowed, so just one "Soup" can be left: the dish
  // of the sent order is gone and the other is kept.
  await expect
    .poll(kept)
    .toEqual([expect.stringMatching(/^[^S]*"Soup",[^S]*"7",[^S]*"No salt",[^S]*$/)]);
  // The other order was not sent, and stays the second one.
  await tab("notes.md").click();
  await tab("form.html").click();
  // The reopened page has its first form again, with the values it begins with, because what was
  // sent is not filled in once more.
  await expect
    .poll(filled)
    .toEqual(["", "Soup", false, "small", "No salt", "Anna", false, "white", "14"]);

  const second = frame().locator("#second");
  await second.click();
  // The form has no button, but with a single text field Enter submits it.
  await second.press("Enter");
  await expect.poll(kept).toEqual([expect.not.stringContaining("Soup")]);
  // The same is ordered once more.
  await second.press("ControlOrMeta+a");
  await second.pressSequentially("Soup");
  await expect.poll(kept).toEqual([expect.stringContaining("Soup")]);

  // The page draws one step after the other.
  const answer = (name: string) => frame().locator(`[name=${name}]`);
  await answer("who").click();
  await answer("who").pressSequentially("Ben");
  const pick = (value: string) => frame().locator(`[value=${value}]`);
  // Both steps name their radio buttons "pick", so the choice in one step must not be taken for
  // the choice in the other. The values tell them apart.
  await pick("milk").click();
  await frame().getByText("Next").click();
  await answer("why").click();
  await answer("why").pressSequentially("Lunch");
  await pick("rice").click();
  await tab("notes.md").click();
  await tab("form.html").click();
  // The reopened page starts at its first step, whose fields were already gone when the tab was
  // left. Their words must have been kept all the same.
  await expect.poll(() => answer("who").inputValue()).toBe("Ben");
  expect(await pick("milk").isChecked()).toBe(true);
  await frame().getByText("Next").click();
  await expect.poll(() => answer("why").inputValue()).toBe("Lunch");
  expect(await pick("rice").isChecked()).toBe(true);

  // The page draws its fields anew, with what is in them.
  const seat = (index: number) => frame().locator("[name=seat]").nth(index);
  await seat(0).click();
  await seat(0).pressSequentially("Cleo");
  // Adding a seat replaces the inputs with new elements built from the array, so Cleo stays only
  // if the page's input handler has seen her.
  await frame().getByText("Add").click();
  await seat(1).click();
  await seat(1).pressSequentially("Dora");
  // After each reopening the array starts with one empty seat. Cleo must be filled in so that the
  // handler notes it, and Dora can return only when Add has drawn the second field. The second
  // visit shows that refilling does not use up the kept words.
  for (let visit = 0; visit < 2; visit++) {
    await tab("notes.md").click();
    await tab("form.html").click();
    await expect.poll(() => seat(0).inputValue()).toBe("Cleo");
    await frame().getByText("Add").click();
    await expect.poll(() => seat(1).inputValue()).toBe("Dora");
  }

  // The page empties a field that it sends, but this is too long, and then there is no model.
  const wish = frame().locator("#wish");
  const { keyboard } = person.app.window;
  // Four characters 5000 times make 20,000. They are inserted in one go instead of key by key.
  const long = "tea ".repeat(5000);
  await wish.click();
  await keyboard.insertText(long);
  await frame().getByText("Tell").click();
  // The click handler empties the field at once, so finding the text there again means that it was
  // put back after the failed send.
  await expect.poll(() => wish.inputValue()).toBe(long);
  await person.app.page.evaluate(() => kyrIpc.disconnectOllama());
  await wish.press("ControlOrMeta+a");
  await wish.pressSequentially("More tea");
  const cups = frame().locator("#cups");
  await cups.click();
  await cups.pressSequentially("3");
  // With the model disconnected this send fails as well, and both emptied fields must return, the
  // number included.
  await frame().getByText("Tell").click();
  await expect.poll(() => wish.inputValue()).toBe("More tea");
  expect(await cups.inputValue()).toBe("3");
  const question = () => Promise.all(["topic", "detail"].map((name) => answer(name).inputValue()));
  // The topic is cleared on purpose. The form's reset would make it "Rent", so an empty field
  // afterwards shows that a deliberate blank is restored like any other value.
  await answer("topic").fill("");
  await answer("detail").fill("Since when?");
  await frame().getByText("Ask").click();
  await expect.poll(question).toEqual(["", "Since when?"]);
});

test("a request that is half written in one window outlives a task that another one starts", async () => {
  const person = await sitDownSignedIn(temporaryFolder(), {});
  const { message, button } = person;
  await button(/^Open a folder/).click();
  await message().fill("Half a request");
  // The second window runs beside the first, whose request stays typed but unsent.
  const other = await person.startAnother();
  const inOther = (name: string | RegExp) => other.page.getByRole("button", { name, exact: true });
  await inOther(/^Open a folder/).click();
  const field = other.page.locator("[data-toast-clearance] textarea");
  await field.fill("Another request");
  await inOther("Start").click();
  // The chat pane shows that the other task has started before its window closes. Starting it uses
  // up that window's draft and must leave the first one's alone.
  await other.page.getByTestId("chat-pane").waitFor();
  await other.close();
  await person.restart();
  await button(/^Open a folder/).click();
  await expect.poll(() => message().inputValue()).toBe("Half a request");
});
