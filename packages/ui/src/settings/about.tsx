import { ActionButton, type ActionButtonProps } from "@kyr/core/buttons/action-button.tsx";
import type { AppInfo } from "@kyr/desktop-protocol/results.ts";
import { type ReactNode, useRef } from "react";
import { BrandMark } from "../components/brand-mark.tsx";
import { useIpc } from "../ipc-context.tsx";
import { useCopied } from "../lib/use-copied.ts";
import { useLoaded } from "../lib/use-loaded.ts";
import { describeAppInfo, describeBuild, describeRuntime, describeSystem } from "./app-info.ts";
import { ResetAppData } from "./reset-app-data.tsx";
import { BOX, HINT, SectionHeading } from "./section-heading.tsx";
import { UpdateBanner, UpdateCheck } from "./updates.tsx";

/** The number of presses on the version line that reveals the Advanced settings. */
const UNLOCK_CLICKS = 5;

interface AboutProps {
  advancedUnlocked?: boolean;
  onUnlockAdvanced?(): void;
  onOpenAcknowledgements?(): void;
  /** The person comes back from the acknowledgements, so their button takes the focus. */
  focusAcknowledgements?: boolean;
  onRestartToUpdate?(): void;
}

/** The pane with the app's facts, its updates and its reset. */
export function About(props: AboutProps) {
  const ipc = useIpc();
  const facts = useLoaded(() => ipc.getAppInfo());
  return (
    <>
      <SectionHeading title="About">
        Which build of this app is running, and where it keeps your data.
      </SectionHeading>
      {facts.kind === "loading" && <p className="text-muted-foreground">Reading…</p>}
      {facts.kind === "error" && <p className="text-support-error-strong">{facts.message}</p>}
      <UpdateBanner onRestart={props.onRestartToUpdate} />
      {facts.kind === "loaded" && (
        <>
          <Identity {...props} info={facts.value} />
          <UpdateCheck />
          <Details {...props} info={facts.value} />
          <p className={HINT}>
            The data folder holds your settings, skills, and every task on this machine. Your
            Veltrane sign-in isn't part of it — it lives outside this app, shared with your other
            Veltrane tools — so deleting the folder by hand won't sign you out.{" "}
            <span className="font-medium text-foreground">Reset app data</span> clears both, spares
            only the document runtime's cache that other installs share, and never touches the
            folders you work in.
          </p>
          <ResetAppData />
        </>
      )}
    </>
  );
}

function Identity({ info, advancedUnlocked, onUnlockAdvanced }: AboutProps & { info: AppInfo }) {
  const presses = useRef(0);
  return (
    <div className="flex items-start gap-3.5">
      <BrandMark className="size-12 shrink-0 rounded-lg border" />
      <div className="flex flex-col items-start pt-0.5">
        <div className="font-bold text-base">{info.name}</div>
        <button
          type="button"
          className={`cursor-default rounded-control text-left outline-offset-2 ${HINT}`}
          onClick={() => {
            if (++presses.current === UNLOCK_CLICKS) onUnlockAdvanced?.();
          }}
        >
          Version {info.version} · {describeBuild(info)}
        </button>
        <p role="status" className="text-[13px] leading-5">
          {advancedUnlocked && "Advanced settings are now in the sidebar."}
        </p>
      </div>
    </div>
  );
}

function Details({ info, ...props }: AboutProps & { info: AppInfo }) {
  const { copied, copy } = useCopied();
  return (
    <div className="flex flex-col gap-3">
      <dl className={BOX}>
        <Fact label="System">{describeSystem(info)}</Fact>
        <Fact label="Runtime">{describeRuntime(info)}</Fact>
        <Fact label="Data folder">
          <span className="break-all font-mono text-xs">{info.harnessHome}</span>
        </Fact>
      </dl>
      <ExplainedButton
        label={copied ? "Copied" : "Copy details"}
        onPress={() => copy(describeAppInfo(info))}
      >
        Paste these into any report or thread about this app.
      </ExplainedButton>
      {props.onOpenAcknowledgements && (
        <ExplainedButton
          label="Acknowledgements"
          autoFocus={props.focusAcknowledgements}
          onPress={() => props.onOpenAcknowledgements?.()}
        >
          The open-source software Tessary is built with, and its licences.
        </ExplainedButton>
      )}
    </div>
  );
}

function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex items-baseline px-4 py-2.5">
      <dt className="w-32 shrink-0 text-muted-foreground">{label}</dt>
      <dd className="wrap-anywhere min-w-0">{children}</dd>
    </div>
  );
}

function ExplainedButton({ children, ...button }: ActionButtonProps & { children: string }) {
  return (
    <div className="flex @max-lg:flex-wrap items-center gap-3">
      <ActionButton {...button} variant="secondary" className="min-w-40 shrink-0" />
      <p className={HINT}>{children}</p>
    </div>
  );
}
