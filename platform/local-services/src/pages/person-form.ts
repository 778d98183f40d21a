import { AccountError, type Accounts, BROWSER_LIFETIME_MS } from "../account/accounts.ts";
import type { Account } from "../data/state.ts";
import { type Call, Refusal, type Reply, readForm } from "../server/route.ts";
import { html } from "./html.ts";
import { type Page, page } from "./page.ts";

const VIEWS = ["choose", "sign-in", "create"] as const;
type View = (typeof VIEWS)[number];

/** A page on which the person says who they are: chooses an account, signs in, or creates one. */
export interface PersonPage {
  /** What the account is wanted for, as the end of "… to <purpose>": "continue to Tessary". */
  purpose: string;
  /** Whose account it has to be, when only one will do. */
  email?: string;
  formTargets?: Page["formTargets"];
}

/** Who is using the browser, as the pages of this server know it. */
export interface People {
  /** The accounts that the calling browser has signed in to, the latest first. */
  ofCall(call: Call): Account[];
  /** The page itself. Its form posts to the address that the call came to. */
  askWho(call: Call, options: PersonPage): Reply;
  /**
   * Reads the posted form. Returns the person's account and the header that lets this browser use
   * it again, or the page once more with what was wrong.
   */
  readWho(call: Call, options: PersonPage): Promise<{ account: Account; cookie: string } | Reply>;
}

interface FormFailure {
  message: string;
  email: string;
}

export function createPeople(accounts: Accounts): People {
  const ofCall = (call: Call) => accounts.ofBrowser(browserSecret(call));

  function askWho(call: Call, options: PersonPage, failure?: FormFailure): Reply {
    const known = ofCall(call);
    const asked = VIEWS.find((view) => view === call.url.searchParams.get("view"));
    const usual = options.email ? "sign-in" : known.length > 0 ? "choose" : "create";
    const view = asked ?? usual;
    return page({
      title: TITLES[view],
      status: failure ? 400 : 200,
      formTargets: options.formTargets,
      content: html`<h1>${TITLES[view]}</h1>
<p>${INTRODUCTIONS[view]} to ${options.purpose}.</p>
${failure && html`<div class="error" role="alert">${failure.message}</div>`}
<form method="post">${view === "choose" ? choices(known) : fields(view, failure?.email ?? options.email)}</form>
${otherWays(call, view)}`,
    });
  }

  return {
    ofCall,
    askWho,

    async readWho(call, options) {
      assertOwnPage(call);
      const form = await readForm(call);
      const person = { email: form.get("email") ?? "", password: form.get("password") ?? "" };
      try {
        const account = await identify(call, form.get("who"), person);
        const secret = await accounts.rememberIn(browserSecret(call), account);
        return { account, cookie: browserCookie(call, secret) };
      } catch (error) {
        if (!(error instanceof AccountError)) throw error;
        return askWho(call, options, { message: error.message, email: person.email });
      }
    },
  };

  async function identify(
    call: Call,
    who: string | null,
    person: { email: string; password: string },
  ) {
    if (who === "create") return accounts.create(person);
    if (who === "sign-in") return accounts.signIn(person);
    const chosen = ofCall(call).find((account) => account.id === who);
    if (chosen) return chosen;
    throw new AccountError("This browser is no longer signed in to that account. Sign in again.");
  }
}

const TITLES: Record<View, string> = {
  choose: "Choose an account",
  "sign-in": "Sign in",
  create: "Create your account",
};

const INTRODUCTIONS: Record<View, string> = {
  choose: "Pick one",
  "sign-in": "Use an account of this computer",
  create: "Choose an email and a password",
};

function choices(accounts: Account[]) {
  return accounts.map(
    ({ id, email }) => html`<button class="account" name="who" value="${id}">
<span class="initial" aria-hidden="true">${email.charAt(0).toUpperCase()}</span>
<span class="email">${email}</span></button>`,
  );
}

function fields(view: "sign-in" | "create", email = "") {
  const isNew = view === "create";
  return html`<label>Email
<input name="email" type="email" autocomplete="username" required value="${email}" ${!email && html`autofocus`}></label>
<label>Password${isNew && html` <small>at least 8 characters</small>`}
<input name="password" type="password" required ${email && html`autofocus`} ${isNew && html`minlength="8"`} autocomplete="${isNew ? "new-password" : "current-password"}"></label>
<button name="who" value="${view}">${isNew ? "Create account" : "Sign in"}</button>`;
}

function otherWays({ url }: Call, view: View) {
  const link = (to: View, label: string) => {
    const target = new URL(url);
    target.searchParams.set("view", to);
    return html`<a href="${target.pathname}${target.search}">${label}</a>`;
  };
  const signIn = link("sign-in", view === "choose" ? "Use another account" : "Sign in");
  const create = link("create", "Create an account");
  if (view === "choose") return html`<p class="other">${signIn} · ${create}</p>`;
  return view === "create"
    ? html`<p class="other">Have an account already? ${signIn}</p>`
    : html`<p class="other">New here? ${create}</p>`;
}

/** Refuses a form that another site's page, or another server on this machine, has sent. */
export function assertOwnPage({ request }: Call) {
  if (request.headers.origin === `http://${request.headers.host}`) return;
  throw new Refusal(403, "cross_site_request", "This form can only be sent from its own page.");
}

/** Browsers send a cookie to every port of a host, so its name differs from server to server. */
function cookieName({ url }: Call): string {
  return `tavri_browser_${url.port}`;
}

function browserSecret(call: Call): string | undefined {
  const pairs = (call.request.headers.cookie ?? "").split(/;\s*/);
  const name = `${cookieName(call)}=`;
  return pairs.find((pair) => pair.startsWith(name))?.slice(name.length);
}

function browserCookie(call: Call, secret: string): string {
  return `${cookieName(call)}=${secret}; Path=/; HttpOnly; SameSite=Lax; Max-Age=${BROWSER_LIFETIME_MS / 1000}`;
}
