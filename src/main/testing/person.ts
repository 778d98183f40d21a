import { once } from "node:events";
import { join } from "node:path";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { startLocalServices } from "@kyr/local-services/start.ts";
import { signInAt } from "@kyr/local-services/testing/visitor.ts";
import { accessibilityViolations } from "@kyr/test-kit/accessibility-violations.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { untilPasses } from "@kyr/test-kit/until-passes.ts";
import type { Frame, Page } from "playwright-core";
import { onTestFinished, vi } from "vitest";
import { catchOpened, openPersonsBrowser } from "./persons-browser.ts";
import { type AppEnvironment, type RunningApp, startApp } from "./running-app.ts";
import { SCRIPTED_MODEL, startScriptedModelServer } from "./scripted-model-server.ts";

declare const kyrIpc: DesktopClient;

/** Names a folder for a picture of each step, for whoever wants to look at them. */
const { TEST_PICTURES } = process.env;

/** A person in front of the running app, with the local services as their cloud. */
export type Person = Awaited<ReturnType<typeof startPerson>>;

/**
 * Starts the app for a person who has a browser and a folder of documents, which the app's file
 * dialogs answer with. Nobody is signed in yet. Everything ends with the running test.
 */
export async function sitDown(folder: string, env?: AppEnvironment, entry?: string) {
  const person = await startPerson(folder, env, entry);
  onTestFinished(person.leave);
  return person;
}

/** Like `sitDown`, for as long as the caller wants: `leave` ends everything. */
export async function startPerson(folder: string, moreEnv: AppEnvironment = {}, entry?: string) {
  const services = await startLocalServices({ dataFolder: temporaryFolder() });
  const opened = catchOpened();
  const configHome = temporaryFolder();
  const env: Record<string, string> = {
    ...opened.env,
    ...cloudAt(services.origin),
    XDG_CONFIG_HOME: configHome,
    KYR_AUTOMATION_PICK: folder,
    ...moreEnv,
  };
  let app = await startApp(env, temporaryFolder(), entry);

  let usesScriptedModel = false;
  const person = {
    services,
    /** What the app has handed to the system to open. */
    opened,
    /** Where the sign-in is stored. */
    configHome,
    /** The running app; another one after a restart. */
    get app() {
      return app;
    },
    ...locatorsOf(() => app),

    /**
     * Creates an account, without starting a browser for it. New jobs then use the local services'
     * model, which quotes.
     */
    async signIn() {
      await person.button("Sign in to Veltrane Tavri").click();
      await signInAt(await opened.next());
      await person.button("Dismiss privacy notice").click();
      await person.button("Dismiss privacy notice").waitFor({ state: "detached" });
    },

    /** Uses the page that the app opens next, in a browser of the person's own. */
    async inBrowser(use: (page: Page) => Promise<void>) {
      const browser = await openPersonsBrowser();
      const page = await browser.newPage();
      await page.goto(await opened.next());
      await use(page);
      await browser.browser()?.close();
    },

    /** Connects a model that does what the prompt says, a line a step. `startJob` then chooses it. */
    async connectScriptedModel() {
      const model = await startScriptedModelServer();
      onTestFinished(() => model.close());
      await app.page.evaluate((endpoint) => kyrIpc.connectOllama(endpoint), model.origin);
      usesScriptedModel = true;
      return model;
    },

    /** Starts a job on the folder from the new-task screen, and waits for its chat. */
    async startJob(request: string) {
      await person.button(/^Open a folder/).click();
      if (usesScriptedModel) {
        await person.button(/Choose a model/).click();
        await app.page.getByRole("option", { name: SCRIPTED_MODEL }).click();
        await app.window.keyboard.press("Escape");
      }
      await person.message().fill(request);
      await person.button("Start").click();
      await person.chat().waitFor();
    },

    /** Opens a job from the list, and waits until its chat has taken the place of the last one. */
    async openJob(title: string) {
      await app.page.getByRole("button", { name: new RegExp(`^${title}`) }).click();
      await person.chat().getByRole("heading", { name: title, level: 1 }).waitFor();
    },

    /** Sends a message in the docked chat, once the agent has ended its turn. */
    async ask(text: string) {
      await person.message().fill(text);
      await person.button("Send").click();
    },

    /** Quits the app and starts it again over the same data. */
    async restart() {
      await app.close();
      app = await startApp(env, app.userData, entry);
    },

    /** Starts the app once more, beside the running one and over the same data. */
    async startAnother() {
      const another = await startApp(env, app.userData, entry);
      onTestFinished(() => another.close());
      return another;
    },

    /**
     * Brings the app back to the start screen, as it is for a person who has just signed in. Resolves
     * to false when that can't be: the app has ended, the driver has left it, or nobody is signed in.
     */
    async clearDesk(): Promise<boolean> {
      if (app.process.exitCode !== null || app.window.isClosed()) return false;
      usesScriptedModel = false;
      services.faults.clear();
      await app.window.emulateMedia({ colorScheme: null });
      await app.window.mouse.move(-1, -1);
      // A page that is just being loaded anew breaks off what it is asked.
      const isSignedIn = await untilPasses(() => app.page.evaluate(forgetWork));
      if (!isSignedIn) return false;
      const reloaded = app.window.waitForEvent("framenavigated", (frame) => frame === app.page);
      await app.page.evaluate(() => location.reload());
      await reloaded;
      await person.button(/^Open a folder/).waitFor();
      return true;
    },

    /** Has the file dialogs answer with another folder. The app must run as `steerable-app.ts`. */
    async takeFolder(next: string) {
      env.KYR_AUTOMATION_PICK = next;
      const taken = once(app.process, "message");
      app.process.send({ KYR_AUTOMATION_PICK: next });
      await taken;
    },

    /** Ends the app and its services. */
    async leave() {
      await app.close();
      await services.close();
    },

    /** Waits for the app that the launcher starts in place of this one. */
    async followRelaunch() {
      app = await app.relaunched();
    },

    /** What axe-core finds in a page of the app, one line for each element. */
    accessibilityViolations: (page: Frame = app.page) => accessibilityViolations(page),

    /** Saves a picture of the window, when `TEST_PICTURES` asks for them. */
    async look(name: string) {
      if (TEST_PICTURES) await app.window.screenshot({ path: join(TEST_PICTURES, `${name}.png`) });
    },
  };
  return person;
}

/** Runs in the app's page. Removes what a person leaves there, and returns whether one is signed in. */
async function forgetWork(): Promise<boolean> {
  for (const { id } of await kyrIpc.listAgents()) await kyrIpc.deleteJob(id);
  await kyrIpc.disconnectOllama();
  const { message } = await kyrIpc.readWords("new-task");
  if (message) {
    const change = { at: 0, removed: message.text.length, inserted: "" };
    const next = { revision: message.revision + 1, writer: "", follows: message.writer, change };
    await kyrIpc.changeWords({ owner: "new-task", field: "message", ...next });
  }
  localStorage.clear();
  return (await kyrIpc.getAuthStatus()).signedIn;
}

/** The settings that point the app at the services at this origin. */
function cloudAt(origin: string): AppEnvironment {
  return {
    TESSARY_CLOUD_API_URL: origin,
    TESSARY_CLOUD_DASHBOARD_URL: origin,
    TESSARY_JUDGE_URL: origin,
  };
}

/** The parts of the window. `app` is a function because a restart replaces the app. */
function locatorsOf(app: () => RunningApp) {
  const chat = () => app().page.getByTestId("chat-pane");
  return {
    button: (name: string | RegExp) => app().page.getByRole("button", { name, exact: true }),
    /** The docked chat of the selected job. */
    chat,
    /** A citation mark in the docked chat, by its label or by its place, such as "a.pdf · p.3". */
    citation: (name: string) =>
      chat()
        .getByRole("button", { name: /^Citation / })
        .and(app().page.getByRole("button", { name })),
    /** The composer of the chat, or of the new-task screen. */
    message: () => app().page.locator("[data-toast-clearance] textarea"),
    /** The page of the floating chat. */
    overlay(): Promise<Frame> {
      const isOverlay = (frame: Frame) => frame.url().includes("overlay=chat");
      return vi.waitUntil(() => app().window.frames().find(isOverlay), { timeout: 20_000 });
    },
  };
}
