import { expect, test, vi } from "vitest";
import { ViewerCharges } from "./viewer-charges.ts";

const DOCUMENT = { agentId: "a", subpath: "a.docx" };

test("a document that is left and opened again before its payment is answered is paid for once", async () => {
  const answer = Promise.withResolvers<void>();
  const meterViewerSession = vi.fn(() => answer.promise);
  const charges = new ViewerCharges({ meterViewerSession, reportMeterRefusal: vi.fn() });
  const left = charges.payForOpen(DOCUMENT, true);
  charges.endSession();
  const other = charges.payForOpen({ ...DOCUMENT, subpath: "b.docx" }, true);
  charges.endSession();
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
