import type { BillingCatalog, BillingCatalogResult } from "@kyr/desktop-protocol/billing.ts";
import { TAVRI_PAYMENTS_URL } from "@kyr/desktop-protocol/billing-rules.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { HandlerSet } from "@kyr/node-kit/handler-set.ts";
import { errorMessage } from "../lib/error-message.ts";
import { defaultSelection, purchaseConfirmed } from "./plan-rules.ts";

const PERIOD = "monthly";

/** How far a purchase has come. It is finished in the person's browser. */
export type Purchase =
  | { kind: "idle" | "opening" }
  /** `openFailed` says why the browser did not open. */
  | { kind: "waiting"; planId: string; link: string; openFailed?: string }
  | { kind: "done"; planId: string };

/** What the plans dialog shows. */
export interface PlansState {
  load: { kind: "loading" } | BillingCatalogResult;
  purchase: Purchase;
  selectedId?: string;
  error?: string;
  signingIn?: boolean;
}

/** What the flow calls in the dialog's host. */
export interface PlansHost {
  /** The person is being sent to a payment page. */
  onPaying?(): void;
  onClose(): void;
}

/** The reads and the purchase of one opening of the plans dialog. */
export class PlansFlow {
  readonly #ipc: DesktopClient;
  readonly #host: PlansHost;
  readonly #mayHandOff: boolean;
  readonly #listeners = new HandlerSet<[]>();
  #state: PlansState = { load: { kind: "loading" }, purchase: { kind: "idle" } };
  #reads = 0;
  #isClosed = false;

  /** With `mayHandOff`, an account that is billed elsewhere goes straight to the dashboard. */
  constructor(ipc: DesktopClient, host: PlansHost, mayHandOff: boolean) {
    this.#ipc = ipc;
    this.#host = host;
    this.#mayHandOff = mayHandOff;
  }

  readonly getState = (): PlansState => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  /** Starts the first read, once. Returns a function after whose call replies are ignored. */
  open(): () => void {
    this.#isClosed = false;
    if (this.#reads === 0) void this.loadBillingPlans();
    return () => {
      this.#isClosed = true;
    };
  }

  close(): void {
    this.#isClosed = true;
    this.#host.onClose();
  }

  select(selectedId: string): void {
    this.#update({ selectedId });
  }

  /** Reads the catalog. Only the latest read counts, and a failed one never replaces what is shown. */
  async loadBillingPlans(): Promise<void> {
    const read = ++this.#reads;
    let error: string | undefined;
    const result = await this.#ipc.getBillingPlans(PERIOD).catch((failure) => {
      error = errorMessage(failure);
      return { kind: "unavailable", reason: "failed" } as const;
    });
    if (read !== this.#reads || this.#isClosed) return;
    if (result.kind === "catalog") return this.#showCatalog(result.catalog);
    if (this.#state.load.kind !== "loading") {
      return this.#update({ error: "Plans couldn't be refreshed. Try Refresh in a moment." });
    }
    const isBilledElsewhere = ["unsupported", "not-self-service"].includes(result.reason);
    if (!isBilledElsewhere || !this.#mayHandOff) return this.#update({ load: result, error });
    void this.openDashboard();
    this.close();
  }

  /** Sends the person to a plan's checkout page, and waits for the purchase. */
  async choose(planId: string, link: string): Promise<void> {
    if (this.#state.purchase.kind !== "idle") return;
    this.#update({ purchase: { kind: "opening" }, error: undefined });
    const openFailed = await this.#openPaymentPage(link);
    this.#update({ purchase: { kind: "waiting", planId, link, openFailed } });
  }

  async openDashboard(): Promise<void> {
    this.#update({ error: undefined });
    const error = await this.#openPaymentPage(TAVRI_PAYMENTS_URL);
    if (error !== undefined) this.#update({ error });
  }

  /** Signs in again, for a sign-in that lacks access to billing. */
  async signInAgain(): Promise<void> {
    this.#update({ signingIn: true, error: undefined });
    try {
      await this.#ipc.startSignin();
      this.#update({ purchase: { kind: "idle" } });
      await this.loadBillingPlans();
    } catch (error) {
      this.#update({ error: errorMessage(error) });
    }
    this.#update({ signingIn: false });
  }

  #showCatalog(catalog: BillingCatalog): void {
    const { purchase, selectedId } = this.#state;
    const isStillListed = catalog.plans.some(({ id }) => id === selectedId);
    this.#update({
      load: { kind: "catalog", catalog },
      error: undefined,
      selectedId: isStillListed ? selectedId : defaultSelection(catalog),
    });
    if (purchase.kind !== "waiting" || !purchaseConfirmed(catalog, purchase.planId)) return;
    this.#update({ purchase: { kind: "done", planId: purchase.planId } });
    // The read makes the main process publish the new allowance. The purchase stands without it.
    this.#ipc.getAuthStatus().catch(() => {});
  }

  /** Resolves to the failure's message when the browser did not open. */
  #openPaymentPage(url: string): Promise<string | undefined> {
    this.#host.onPaying?.();
    return this.#ipc.openExternalLink(url).then(() => undefined, errorMessage);
  }

  #update(change: Partial<PlansState>): void {
    this.#state = { ...this.#state, ...change };
    this.#listeners.call();
  }
}
