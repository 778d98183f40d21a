/*
 * Drives the plans dialog in a real browser against a scripted desktop. Most tests hold the
 * catalog reads open and settle them by index, so they decide what is on screen between a request
 * and its reply and in which order replies arrive. They follow a purchase from checkout to
 * confirmation, then the ways a read, a sign-in or the browser can fail. The last test answers
 * reads at once and looks only at whether an open dialog covers the viewers.
 */
import type {
  BillingCatalogResult,
  BillingUnavailableReason,
} from "@kyr/desktop-protocol/billing.ts";
import { TAVRI_PAYMENTS_URL } from "@kyr/desktop-protocol/billing-rules.ts";
import type { TavriRefusal } from "@kyr/desktop-protocol/products.ts";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { useIsCoveredByDialog } from "../lib/covering-dialogs.ts";
import { catalog } from "../testing/billing-records.ts";
import { accessibilityViolations, renderScreen } from "../testing/render-screen.tsx";
import { scriptedDesktop } from "../testing/scripted-desktop.ts";
import { CreditsDialog } from "./credits-dialog.tsx";
import { PlansDialog } from "./plans-dialog.tsx";

const button = (name: string) => page.getByRole("button", { name, exact: true });
const shows = (text: string) =>
  expect.element(page.getByText(text, { exact: false }).first()).toBeVisible();
const plans = (...fields: Parameters<typeof catalog>) =>
  ({ kind: "catalog", catalog: catalog(...fields) }) as const;
const unavailable = (reason: BillingUnavailableReason) =>
  ({ kind: "unavailable", reason }) as const;

/** Opens the dialog over a main process whose reads the test answers, by their order. */
async function openDialog(refusal?: TavriRefusal) {
  const reads: PromiseWithResolvers<BillingCatalogResult>[] = [];
  const desktop = scriptedDesktop({
    // `push` returns the new length, so the call that makes it 1 gets the promise at index 0, the
    // next the one at index 1, and so on. Nothing is answered until the test settles that entry.
    getBillingPlans: () => reads[reads.push(Promise.withResolvers()) - 1]!.promise,
    openExternalLink: () => {},
    startSignin: () => ({ signedIn: true, required: true }),
  });
  const host = { onClose: vi.fn(), onPaying: vi.fn() };
  await page.viewport(1200, 800);
  await renderScreen(<PlansDialog {...host} refusal={refusal} />, desktop);
  // Waits until the dialog has asked for that read, then hands back its resolvers. Awaiting it
  // doesn't wait for the answer, so `(await read(1)).resolve(...)` settles the second request.
  const read = (index: number) => vi.waitUntil(() => reads[index], { timeout: 20_000 });
  return { ...host, desktop, reads, read };
}

test("a purchase is confirmed when the person comes back to the window", async () => {
  const { desktop, reads, read, onPaying, onClose } = await openDialog({ product: "viewer" });
  await shows("Loading plans…");
  // The refusal's next step points at the cards, so it must stay away until there are cards to
  // point at.
  expect(document.body.textContent).not.toContain("Choose a plan below");
  (await read(0)).resolve(plans());
  await shows("Choose a plan below to continue.");
  // No purchase is waiting yet, so coming back to the window must not cause a second read.
  window.dispatchEvent(new Event("focus"));
  expect(reads).toHaveLength(1);

  // The arrow key moves the choice from the preselected card to the next one, which is Pro.
  page.getByRole("radio", { checked: true }).element().focus();
  await userEvent.keyboard("{ArrowRight}");
  await button("Buy Pro ↗").click();
  await shows("Finish paying in your browser");
  expect(desktop.openExternalLink.mock.calls).toEqual([["https://pay.example/Pro"]]);
  expect(onPaying).toHaveBeenCalledOnce();

  // Selecting another card must not change what is being confirmed: the flow compares the catalog
  // with the plan id stored in the purchase, still Pro.
  await page.getByText("Plus", { exact: true }).click();
  window.dispatchEvent(new Event("focus"));
  (await read(1)).resolve(plans({ id: "Pro" }));
  await shows("You're on Pro");
  // Once the purchase is confirmed, the flow asks for the auth status so that the new allowance is
  // published.
  expect(desktop.getAuthStatus).toHaveBeenCalledOnce();
  await button("Done").click();
  expect(onClose).toHaveBeenCalledOnce();
});

test("a browser that does not open leaves the link to copy, and Escape still closes", async () => {
  const { desktop, read, onClose } = await openDialog();
  // Kept pending so that the short "opening" state can be seen before the failure.
  const opening = Promise.withResolvers<never>();
  desktop.openExternalLink.mockReturnValue(opening.promise);
  (await read(0)).resolve(plans());
  await button("Buy Plus ↗").click();
  await expect.element(button("Opening checkout…")).toBeDisabled();
  opening.reject(new Error("No browser is installed."));
  await shows("Copy the link below and pay in any browser. No browser is installed.");
  await shows("https://pay.example/Plus");
  expect(document.body.textContent).not.toContain("Want to pay in a different browser?");
  // The pressed button was disabled while the checkout opened, which can drop the focus. Escape
  // works only if the focus was brought back into the dialog.
  await userEvent.keyboard("{Escape}");
  expect(onClose).toHaveBeenCalledOnce();
});

test("only the latest read counts, and a failed one keeps the plans", async () => {
  const { desktop, read, onClose } = await openDialog();
  (await read(0)).resolve(plans());
  await button("Buy Plus ↗").click();
  await button("Refresh").click();
  // Refresh started read 1, and this event starts read 2, which makes read 1 outdated before it is
  // answered.
  desktop.emit({ type: "billing-completed" });
  // This answer would confirm the purchase of Plus if it counted. The flow drops it because its
  // number is no longer the latest.
  (await read(1)).resolve(plans({ id: "Plus" }));
  // As a first answer this reason would hand the person off to the dashboard and close the dialog.
  // With plans already shown it may only add an error.
  (await read(2)).resolve(unavailable("unsupported"));
  await shows("Plans couldn't be refreshed. Try Refresh in a moment.");
  await shows("Finish paying in your browser");
  expect(onClose).not.toHaveBeenCalled();
});

test("an account that is billed elsewhere goes to the dashboard, once", async () => {
  const { desktop, read, onClose, onPaying } = await openDialog();
  // Opened without a refusal, the flow may hand off, so it opens the dashboard and closes itself.
  (await read(0)).resolve(unavailable("not-self-service"));
  await expect.poll(() => onClose).toHaveBeenCalledOnce();
  expect(onPaying).toHaveBeenCalledOnce();
  expect(desktop.openExternalLink.mock.calls).toEqual([[TAVRI_PAYMENTS_URL]]);
});

test("an account whose plans can't be shown here gets a button to the dashboard", async () => {
  // With a refusal the dialog stays open, because the person came to read why they were stopped.
  const { desktop, read } = await openDialog({ product: "processor" });
  (await read(0)).resolve(unavailable("unsupported"));
  await shows("Plans for this account are managed on the billing dashboard.");
  expect(desktop.openExternalLink).not.toHaveBeenCalled();
  desktop.openExternalLink.mockRejectedValue(new Error("No browser."));
  await button("Open billing dashboard ↗").click();
  await expect.element(page.getByRole("alert")).toHaveTextContent("No browser.");
  expect(await accessibilityViolations()).toEqual([]);
});

test("a first read that fails can be tried again", async () => {
  const { read } = await openDialog();
  (await read(0)).reject(new Error("The network is down."));
  await shows("The network is down.");
  await button("Try again").click();
  // No card has the id "Old", so the plan is named in a line of its own, with "Custom" as the
  // fallback.
  (await read(1)).resolve(plans({ id: "Old" }));
  await shows("Your plan: Custom");
  expect(page.getByRole("alert").query()).toBeNull();
});

test("a sign-in without access to billing is renewed", async () => {
  const { read } = await openDialog();
  (await read(0)).resolve(unavailable("sign-in-again"));
  await button("Sign in again").click();
  // The sign-in succeeds at once, but the button stays busy until the read that follows it is
  // answered too.
  await expect.element(button("Signing in…")).toBeDisabled();
  (await read(1)).resolve(plans());
  await expect.element(button("Buy Plus ↗")).toBeEnabled();
});

/**
 * Stands in for the code that shows native viewers and prints what the hook tells it.
 */
const Viewers = () => (useIsCoveredByDialog() ? "covered" : "shown");

test.each([
  ["plans", <PlansDialog key="plans" onClose={vi.fn()} />],
  [
    "credits",
    <CreditsDialog
      key="credits"
      refusal={{ product: "viewer" }}
      onClose={vi.fn()}
      onOpenPayments={vi.fn()}
    />,
  ],
])("the %s dialog hides the native viewers, which would lie over it", async (_, dialog) => {
  const desktop = scriptedDesktop({ getBillingPlans: () => plans() });
  const { rerender } = await renderScreen(<Viewers />, desktop);
  await shows("shown");
  // `Viewers` stays mounted while the dialog appears beside it, so the hook has to notice the
  // change by itself.
  await rerender(
    <>
      <Viewers />
      {dialog}
    </>,
  );
  await expect.poll(() => document.body.textContent).toContain("covered");
});
