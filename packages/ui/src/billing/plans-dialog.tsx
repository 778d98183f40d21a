/*
 * Shows the billing dialog, in which a person compares plans, goes to a checkout in the browser
 * and sees the purchase confirmed. The state lives in a `PlansFlow` made once per mounted dialog;
 * the components subscribe to it and call its methods, and keep no copy of their own. The flow
 * reads the catalog on opening, and here also on a billing event and when the window regains focus
 * during a purchase. What the body shows depends on how the load went, and the footer appears only
 * with a catalog.
 */
import { ActionIconButton } from "@kyr/core/buttons/action-icon-button.tsx";
import { Dialog, DialogTitle } from "@kyr/core/dialogs/dialog.tsx";
import { Modal, ModalContent } from "@kyr/core/dialogs/modal.tsx";
import type { BillingCatalog } from "@kyr/desktop-protocol/billing.ts";
import { describeTavriCredits } from "@kyr/desktop-protocol/billing-rules.ts";
import type { TavriRefusal } from "@kyr/desktop-protocol/products.ts";
import { CloseIcon } from "@kyr/icons/icons-24.tsx";
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import { ERROR_BOX } from "../components/status-boxes.ts";
import { TextButton } from "../components/text-button.tsx";
import { useIpc } from "../ipc-context.tsx";
import { useCoverViewers } from "../lib/covering-dialogs.ts";
import { useDesktopEvent } from "../use-desktop-event.ts";
import { PlanCards } from "./plan-cards.tsx";
import { isCurrentCard, planDisplayName } from "./plan-rules.ts";
import { PlansFlow, type PlansHost } from "./plans-flow.ts";
import { PlansFooter } from "./plans-footer.tsx";
import { PlansUnavailable } from "./plans-unavailable.tsx";

interface PlansDialogProps extends PlansHost {
  /** The refusal for which the dialog was opened. */
  refusal?: TavriRefusal;
}

/** Shows the plans, sends the person to the checkout in their browser, and confirms the purchase. */
export function PlansDialog(props: PlansDialogProps) {
  // Native viewers would be drawn over the dialog, so they have to be hidden for as long as it is
  // mounted.
  useCoverViewers();
  const flow = usePlansFlow(props);
  // Both functions are arrow fields of the flow, so they can be passed without binding. `getState`
  // returns the same object until an update replaces it, which this hook needs to avoid rendering
  // without end.
  const { load, purchase, selectedId, error, signingIn } = useSyncExternalStore(
    flow.subscribe,
    flow.getState,
  );
  const dialogRef = useFocusKeptInside();
  // Stays set when a later read fails, because the flow then keeps the loaded catalog and only
  // sets `error`.
  const catalog = load.kind === "catalog" ? load.catalog : undefined;
  // Loading already takes the full width, so the dialog doesn't jump when the cards arrive. Only
  // the short text for an unavailable catalog gets the narrow one.
  const width = load.kind === "unavailable" ? "w-lg" : "w-232";
  return (
    <Modal isOpen onOpenChange={() => flow.close()}>
      <ModalContent>
        <Dialog
          ref={dialogRef}
          size="content"
          className={`ui-form flex max-h-[calc(100vh-3rem)] flex-col rounded-lg text-sm ${width}`}
        >
          <div className="flex min-h-0 flex-col gap-4 overflow-y-auto p-6">
            <Header refusal={props.refusal} hasPlans={!!catalog} onClose={() => flow.close()} />
            {load.kind === "loading" && (
              <p className="py-24 text-center text-muted-foreground">Loading plans…</p>
            )}
            {load.kind === "unavailable" && (
              <PlansUnavailable flow={flow} reason={load.reason} signingIn={signingIn} />
            )}
            {catalog && <Catalog flow={flow} catalog={catalog} selectedId={selectedId} />}
            {error !== undefined && (
              <p role="alert" className={ERROR_BOX}>
                {error}
              </p>
            )}
          </div>
          {catalog && (
            <PlansFooter
              flow={flow}
              catalog={catalog}
              purchase={purchase}
              selected={catalog.plans.find(({ id }) => id === selectedId)}
            />
          )}
        </Dialog>
      </ModalContent>
    </Modal>
  );
}

/** The dialog's flow. It reads the catalog again whenever the person may have paid. */
function usePlansFlow(props: PlansDialogProps): PlansFlow {
  const ipc = useIpc();
  // The flow outlives many renders while the host may pass new callbacks in each. Calling them
  // through this ref reaches the newest ones without making a new flow.
  const latest = useRef(props);
  useLayoutEffect(() => {
    latest.current = props;
  });
  // The initializer runs once per mount, so the refusal given at opening decides for good whether
  // the flow may hand off. A later change of `refusal` alters only the header.
  const [flow] = useState(() => {
    const host = {
      onPaying: () => latest.current.onPaying?.(),
      onClose: () => latest.current.onClose(),
    };
    return new PlansFlow(ipc, host, props.refusal === undefined);
  });
  // `open` returns the cleanup that makes late replies ignored. If React runs the effect, its
  // cleanup and the effect again, as Strict Mode does, `open` clears the closed flag and doesn't
  // start a second first read.
  useEffect(() => flow.open(), [flow]);
  useDesktopEvent("billing-completed", () => void flow.loadBillingPlans());
  useEffect(() => {
    const onFocus = () => {
      // Focus returns for many reasons; only during a waiting purchase does it hint at a payment.
      // The state is read at the time of the event, since the effect doesn't run again when it
      // changes.
      if (flow.getState().purchase.kind === "waiting") void flow.loadBillingPlans();
    };
    window.addEventListener("focus", onFocus);
    return () => window.removeEventListener("focus", onFocus);
  }, [flow]);
  return flow;
}

/**
 * Moves the focus into the dialog when the focused button is disabled or removed, so that Escape
 * still works.
 */
function useFocusKeptInside() {
  const dialogRef = useRef<HTMLElement>(null);
  // Without a dependency list this runs after each render of the dialog, which is when a button
  // may have been disabled or removed. Browsers then leave the focus on the body or on the dead
  // button, where Escape wouldn't reach the dialog. While another window has the focus, nothing is
  // moved.
  useEffect(() => {
    const isLost = document.hasFocus() && document.activeElement?.matches("body, :disabled");
    if (isLost) dialogRef.current?.focus();
  });
  return dialogRef;
}

/**
 * Without a refusal there is no notice, and general texts take its place. The notice's next step,
 * such as "Choose a plan below", is added only while plans are shown.
 */
function Header(props: { refusal?: TavriRefusal; hasPlans: boolean; onClose(): void }) {
  const notice = props.refusal && describeTavriCredits(props.refusal);
  return (
    <div className="flex items-start justify-between gap-4">
      <div className="flex flex-col gap-1">
        <DialogTitle>
          <h2 className="font-semibold text-lg">{notice?.headline ?? "Tessary billing"}</h2>
        </DialogTitle>
        <p className="text-muted-foreground leading-relaxed">
          {notice?.detail ?? "Every plan's allowance covers both AI and document work."}
          {props.hasPlans && notice?.nextStep && ` ${notice.nextStep}`}
        </p>
      </div>
      <ActionIconButton
        icon={CloseIcon}
        variant="ghost"
        size="sm"
        aria-label="Close"
        className="-mr-1 shrink-0"
        onPress={props.onClose}
      />
    </div>
  );
}

/**
 * Names the person's plan in a line only if no card is theirs. With a current plan "Old" that
 * isn't listed, it reads "Your plan: Custom"; otherwise the cards can show it themselves.
 */
function Catalog(props: { flow: PlansFlow; catalog: BillingCatalog; selectedId?: string }) {
  const { flow, catalog, selectedId } = props;
  return (
    <>
      {!catalog.plans.some((plan) => isCurrentCard(catalog, plan)) && (
        <p className="font-medium">Your plan: {planDisplayName(catalog, catalog.currentPlan.id)}</p>
      )}
      <PlanCards catalog={catalog} selectedId={selectedId} onSelect={(id) => flow.select(id)} />
      <p className="text-muted-foreground text-xs leading-5">
        Downgrades, cancellations, your payment method and monthly limit are on the{" "}
        <TextButton onPress={() => flow.openDashboard()}>billing dashboard ↗</TextButton>. Prices in
        USD, before tax.
      </p>
    </>
  );
}
