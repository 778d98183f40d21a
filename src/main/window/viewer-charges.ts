import { describeError } from "@kyr/agent-protocol/errors.ts";

/** A document as sessions are counted: the same file in two jobs is two sessions. */
export interface ChargedDocument {
  agentId: string;
  subpath: string;
}

/**
 * How a mount's session is paid for: not charged by the slot, already paid, or charged when the
 * slot is shown.
 */
export type Payment = "none" | "paid" | "deferred";

/** What charging needs. */
export interface ChargeServices {
  /** Spends one viewer session of the signed-in account. */
  meterViewerSession(): Promise<void>;
  /** Reports a charge that was refused after its document had been mounted. */
  reportMeterRefusal(subpath: string, error: Error): void;
}

interface DeferredCharge {
  docKey: string;
  subpath: string;
  started: boolean;
  refused: boolean;
}

function docKeyOf({ agentId, subpath }: ChargedDocument): string {
  return `${agentId}\0${subpath}`;
}

/** What one slot has paid, and the charge that waits until the slot is shown. */
export class ViewerCharges {
  readonly #services: ChargeServices;
  /** The document whose mount on screen has been paid for. */
  #meteredDoc: string | null = null;
  /**
   * The document that an unfinished open has paid for. It outlives a release, so a retry is free.
   */
  #paidDoc: string | null = null;
  #deferred: DeferredCharge | null = null;
  /**
   * The payments that are not answered yet, by document. One that is left and opened again meanwhile
   * shares its payment.
   */
  readonly #payments = new Map<string, Promise<void>>();

  constructor(services: ChargeServices) {
    this.#services = services;
  }

  /** While a charge waits or stands refused, the slot must stay hidden. */
  get isWaiting(): boolean {
    return this.#deferred !== null;
  }

  wasRefused(document: ChargedDocument): boolean {
    return this.#deferred?.docKey === docKeyOf(document) && this.#deferred.refused;
  }

  /** Pays before a mount, unless that is done or the person cannot see the slot yet. */
  async payForOpen(document: ChargedDocument, isShown: boolean): Promise<Payment> {
    const key = docKeyOf(document);
    if (this.#meteredDoc === key || this.#paidDoc === key) return "paid";
    if (this.#pendingFor(key) || !isShown) return "deferred";
    await this.#pay(key);
    this.#paidDoc = key;
    return "paid";
  }

  /** How the document on screen is paid for, so that it can leave the screen and come back. */
  paymentOf(document: ChargedDocument): Payment {
    return this.#meteredDoc === docKeyOf(document) ? "paid" : "none";
  }

  /** Records that the document is now the one on screen. */
  settle(document: ChargedDocument, payment: Payment): void {
    const docKey = docKeyOf(document);
    const isPaid = payment === "paid" || (payment === "deferred" && this.#meteredDoc === docKey);
    const fresh = { docKey, subpath: document.subpath, started: false, refused: false };
    this.#deferred = payment === "deferred" && !isPaid ? (this.#pendingFor(docKey) ?? fresh) : null;
    this.#meteredDoc = isPaid ? docKey : null;
    this.#paidDoc = null;
  }

  /** Moves a preview's charge, paid or waiting, to the job that takes the preview over. */
  carry(from: ChargedDocument, to: ChargedDocument): void {
    const docKey = docKeyOf(to);
    if (this.#meteredDoc === docKeyOf(from)) this.#meteredDoc = docKey;
    if (this.#deferred?.docKey !== docKeyOf(from)) return;
    Object.assign(this.#deferred, { docKey, subpath: to.subpath });
  }

  /** Makes the waiting charge, once. A charge that is replaced meanwhile changes nothing. */
  async payDeferred(onPaid: () => void): Promise<void> {
    const charge = this.#deferred;
    if (!charge || charge.started) return;
    charge.started = true;
    try {
      await this.#pay(charge.docKey);
    } catch (failure) {
      if (this.#deferred !== charge) return;
      charge.refused = true;
      const error = failure instanceof Error ? failure : new Error(describeError(failure));
      return this.#services.reportMeterRefusal(charge.subpath, error);
    }
    if (this.#deferred !== charge) return;
    this.#meteredDoc = charge.docKey;
    this.#deferred = null;
    onPaid();
  }

  /** The document has left the screen, so its next open is a new session. */
  endSession(): void {
    this.#meteredDoc = null;
    this.#deferred = null;
  }

  #pay(docKey: string): Promise<void> {
    const pending = this.#payments.get(docKey);
    if (pending) return pending;
    const forget = () => this.#payments.delete(docKey);
    const payment = this.#services.meterViewerSession().finally(forget);
    this.#payments.set(docKey, payment);
    return payment;
  }

  #pendingFor(docKey: string): DeferredCharge | null {
    return this.#deferred?.docKey === docKey && !this.#deferred.refused ? this.#deferred : null;
  }
}
