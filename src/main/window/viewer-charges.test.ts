/*
 * Drives ViewerCharges through opens, releases and handovers, counting the calls to a mocked
 * meterViewerSession, since each call is one session spent. The order of calls matters: payForOpen
 * pays or defers, settle records what is on screen, and endSession marks that it has left. Leaving
 * out settle imitates an open that failed after its payment.
 */
import { expect, test, vi } from "vitest";
import { ViewerCharges } from "./viewer-charges.ts";

const DOCUMENT = { agentId: "a", subpath: "a.docx" };
const OTHER = { agentId: "b", subpath: "b.docx" };

test("a document that is left and opened again before its payment is answered is paid for once", async () => {
  // Held open, so that both documents are left while their payments are still unanswered.
  const answer = Promise.withResolvers<void>();
  const meterViewerSession = vi.fn(() => answer.promise);
  const charges = new ViewerCharges({ meterViewerSession, reportMeterRefusal: vi.fn() });
  const left = charges.payForOpen(DOCUMENT, true);
  charges.endSession();
  const other = charges.payForOpen({ ...DOCUMENT, subpath: "b.docx" }, true);
  charges.endSession();
  // endSession does not touch unanswered payments, so this open finds the first one by its key and
  // shares it. Two keys, a.docx and b.docx, make two calls.
  const again = charges.payForOpen(DOCUMENT, true);
  answer.resolve();
  expect(await Promise.all([left, other, again])).toEqual(["paid", "paid", "paid"]);
  expect(meterViewerSession).toHaveBeenCalledTimes(2);
});

test("a payment that fails is tried again by the next open", async () => {
  const meterViewerSession = vi.fn(async () => {});
  meterViewerSession.mockRejectedValueOnce(new Error("No credits."));
  const charges = new ViewerCharges({ meterViewerSession, reportMeterRefusal: vi.fn() });
  await expect(charges.payForOpen(DOCUMENT, true)).rejects.toThrow("No credits.");
  expect(await charges.payForOpen(DOCUMENT, true)).toBe("paid");
});

/** The charges of a slot, and the calls that they made. */
function slot() {
  const meterViewerSession = vi.fn(async () => {});
  const reportMeterRefusal = vi.fn();
  return {
    meterViewerSession,
    reportMeterRefusal,
    charges: new ViewerCharges({ meterViewerSession, reportMeterRefusal }),
  };
}

test("a document is paid for once while it is on screen, and again after it has left", async () => {
  const { charges, meterViewerSession } = slot();
  charges.settle(DOCUMENT, await charges.payForOpen(DOCUMENT, true));
  expect(await charges.payForOpen(DOCUMENT, true)).toBe("paid");
  expect([charges.paymentOf(DOCUMENT), charges.paymentOf(OTHER)]).toEqual(["paid", "none"]);
  charges.endSession();
  expect(charges.paymentOf(DOCUMENT)).toBe("none");
  await charges.payForOpen(DOCUMENT, true);
  expect(meterViewerSession).toHaveBeenCalledTimes(2);
});

test("an open that failed after its payment is tried again for free, until another document is shown", async () => {
  const { charges, meterViewerSession } = slot();
  await charges.payForOpen(DOCUMENT, true);
  // Without a settle the document still counts as paid by an unfinished open, which endSession
  // leaves alone.
  charges.endSession();
  expect(await charges.payForOpen(DOCUMENT, true)).toBe("paid");
  expect(meterViewerSession).toHaveBeenCalledTimes(1);
  // Settling a document forgets that prepaid open, so the next open of DOCUMENT is a second
  // charge.
  charges.settle(OTHER, "none");
  await charges.payForOpen(DOCUMENT, true);
  expect(meterViewerSession).toHaveBeenCalledTimes(2);
});

test("a hidden slot is paid for when it is shown, once, also by the job that takes its document over", async () => {
  const { charges, meterViewerSession } = slot();
  const payment = await charges.payForOpen(DOCUMENT, false);
  charges.settle(DOCUMENT, payment);
  expect([payment, charges.isWaiting]).toEqual(["deferred", true]);
  // Though the slot counts as shown now, the charge that waits for this document is left to
  // payDeferred, or it would be paid twice.
  expect(await charges.payForOpen(DOCUMENT, true)).toBe("deferred");
  charges.carry(DOCUMENT, OTHER);
  const onPaid = vi.fn();
  // The second call finds the charge started and returns at once, hence one payment and one
  // callback.
  await Promise.all([charges.payDeferred(onPaid), charges.payDeferred(onPaid)]);
  expect([charges.isWaiting, charges.paymentOf(OTHER)]).toEqual([false, "paid"]);
  charges.carry(OTHER, DOCUMENT);
  expect(charges.paymentOf(DOCUMENT)).toBe("paid");
  expect([meterViewerSession, onPaid].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
});

test("a refused charge keeps the slot hidden until the document is opened again", async () => {
  const { charges, meterViewerSession, reportMeterRefusal } = slot();
  meterViewerSession.mockRejectedValueOnce(new Error("No credits."));
  charges.settle(DOCUMENT, "deferred");
  await charges.payDeferred(vi.fn());
  // A refused charge stays marked as started, so this call neither charges nor reports again.
  await charges.payDeferred(vi.fn());
  expect(reportMeterRefusal.mock.calls).toEqual([[DOCUMENT.subpath, new Error("No credits.")]]);
  expect([charges.isWaiting, charges.wasRefused(DOCUMENT)]).toEqual([true, true]);
  // A refused charge no longer counts as pending, so the open pays at once, and settle then clears
  // it.
  charges.settle(DOCUMENT, await charges.payForOpen(DOCUMENT, true));
  expect([charges.isWaiting, charges.wasRefused(DOCUMENT)]).toEqual([false, false]);
});

test("a charge whose document has left the screen meanwhile changes nothing", async () => {
  const { charges, reportMeterRefusal } = slot();
  const onPaid = vi.fn();
  charges.settle(DOCUMENT, "deferred");
  const paid = charges.payDeferred(onPaid);
  // Replaces the charge while its payment is under way; payDeferred compares the objects after
  // waiting and stops.
  charges.settle(OTHER, "deferred");
  await paid;
  expect([charges.isWaiting, charges.paymentOf(OTHER)]).toEqual([true, "none"]);
  expect([onPaid, reportMeterRefusal].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
});
