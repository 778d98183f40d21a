import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { TavriAuthStatus } from "@kyr/desktop-protocol/records.ts";
import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { DRAG, NO_DRAG } from "../layout/title-bar.ts";
import { LazySettings } from "../settings/lazy-settings.tsx";
import { type SignInProps, SignInScreen } from "./sign-in-screen.tsx";

/** The number of presses on the product's name that reveals the development-server form. */
const REVEAL_PRESSES = 5;

interface AuthGateProps extends SignInProps {
  onRestartToUpdate(): void;
  /** The gate shows its own settings in place of the sign-in screen. */
  settingsOpen: boolean;
  onSettingsOpenChange(open: boolean): void;
  /** The page draws the window's title bar, so the gate's top edge moves the window. */
  inlineTitleBar?: boolean;
  children: ReactNode;
}

/** Whether the person may use the app: they are signed in, or need not be. */
export function authGateAdmits(status: TavriAuthStatus | null): boolean {
  return status !== null && (status.signedIn || !status.required);
}

/** Shows its children to a person who is admitted, and the sign-in screen otherwise. */
export function AuthGate({ children, ...props }: AuthGateProps) {
  const admits = authGateAdmits(props.status);
  const [presses, setPresses] = useState(0);
  const onAdmitted = useEffectEvent(() => {
    setPresses(0);
    props.onSettingsOpenChange(false);
  });
  useEffect(() => {
    if (admits) onAdmitted();
  }, [admits]);

  if (admits) return children;
  if (props.settingsOpen) return <GateSettings {...props} />;
  return (
    <main className="ui-form login-glow relative flex min-h-0 flex-1 overflow-y-auto px-6 py-8 text-sm">
      {props.inlineTitleBar && <div className="fixed inset-x-0 top-0 h-8" style={DRAG} />}
      <SignInScreen
        {...props}
        isServerRevealed={presses === REVEAL_PRESSES}
        onPressName={() => setPresses((count) => Math.min(count + 1, REVEAL_PRESSES))}
        onOpenAbout={() => props.onSettingsOpenChange(true)}
      />
    </main>
  );
}

function GateSettings(props: Omit<AuthGateProps, "children">) {
  const close = () => props.onSettingsOpenChange(false);
  return (
    <main className="flex min-h-0 flex-1 flex-col">
      <header
        className={`flex h-13 shrink-0 items-center justify-between border-b pr-4 ${props.inlineTitleBar ? "pl-24" : "pl-5.5"}`}
        style={props.inlineTitleBar ? DRAG : undefined}
      >
        <h1 className="font-medium text-sm">Settings</h1>
        <ActionButton
          autoFocus
          variant="ghost"
          label="Close"
          aria-label="Close settings"
          className="ui-ghost"
          style={NO_DRAG}
          onPress={close}
        />
      </header>
      <LazySettings
        authStatus={props.status}
        onSignOut={close}
        onRestartToUpdate={props.onRestartToUpdate}
        initialSection="about"
      />
    </main>
  );
}
