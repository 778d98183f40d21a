import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { TavriAuthStatus } from "@kyr/desktop-protocol/records.ts";
import { BrandMark } from "../components/brand-mark.tsx";
import { ERROR_BOX } from "../components/status-boxes.ts";
import { TextButton } from "../components/text-button.tsx";
import { PRIVACY_POLICY_URL, TERMS_URL } from "../lib/website.ts";
import { LoginBackend } from "./login-backend.tsx";

/** The state of the sign-in, and its commands. */
export interface SignInProps {
  /** Null until it has been read. */
  status: TavriAuthStatus | null;
  /** A sign-in, a sign-out or a read of the status is under way. */
  pending: boolean;
  /** The message of the last of these that failed. */
  error?: string;
  /** Starts the sign-in in the browser, in place of one that is under way. */
  onSignin(): void;
  /** Reads the status again. */
  onRetry(): void;
  onOpenLink(url: string): void;
}

interface SignInScreenProps extends SignInProps {
  /** The person has asked for the development-server form. */
  isServerRevealed: boolean;
  onPressName(): void;
  onOpenAbout(): void;
}

/** The screen for a person who is not signed in. */
export function SignInScreen(props: SignInScreenProps) {
  const { status, error, pending } = props;
  const showsServerForm = props.isServerRevealed && !pending;
  return (
    <div className="motion-content-enter m-auto flex w-full max-w-96 flex-col items-center text-center">
      <BrandMark className="size-16 rounded-xl border shadow-sm" />
      <h1 className="mt-5 font-display text-4xl tracking-tight">
        <button
          type="button"
          disabled={pending}
          className="cursor-default rounded-control outline-offset-4"
          onClick={() => props.onPressName()}
        >
          Tessary
        </button>
      </h1>
      <p className="mt-3 text-balance text-base text-muted-foreground">
        Agents that read, write, and reason over the documents in a workspace you choose.
      </p>
      <div className="mt-8 flex w-full flex-col gap-3">
        {status === null && error === undefined ? (
          <p className="min-h-21 text-muted-foreground">Checking sign-in status…</p>
        ) : (
          <SignInBlock {...props} hasMainButton={!showsServerForm} />
        )}
        {showsServerForm && <LoginBackend onSignin={props.onSignin} />}
      </div>
      <ActionButton
        variant="ghost"
        label="About"
        className="ui-ghost mt-6"
        onPress={() => props.onOpenAbout()}
      />
    </div>
  );
}

function SignInBlock(props: SignInProps & { hasMainButton: boolean }) {
  const { error, pending, onOpenLink } = props;
  return (
    <>
      {error !== undefined && (
        <p role="alert" className={ERROR_BOX}>
          {error}
        </p>
      )}
      <div className="flex justify-center gap-2 empty:hidden">
        {error !== undefined && (
          <ActionButton
            variant="secondary"
            size="md"
            label="Retry"
            isDisabled={pending}
            onPress={() => props.onRetry()}
          />
        )}
        {props.hasMainButton && (
          <ActionButton
            size="md"
            className="flex-1"
            label={pending ? "Restart sign-in" : "Sign in to Veltrane Tavri"}
            // The second click of a double click lands on "Restart sign-in".
            onClick={({ detail }) => (detail > 1 ? undefined : props.onSignin())}
          />
        )}
      </div>
      {pending && (
        <p role="status" className="text-muted-foreground">
          Signing in…
        </p>
      )}
      <p className="text-balance text-muted-foreground text-xs leading-5">
        By signing in, you agree to the{" "}
        <LegalLink url={TERMS_URL} onOpen={onOpenLink}>
          Terms
        </LegalLink>{" "}
        and confirm you've read the{" "}
        <LegalLink url={PRIVACY_POLICY_URL} onOpen={onOpenLink}>
          Privacy Policy
        </LegalLink>
        .
      </p>
    </>
  );
}

function LegalLink(props: { url: string; onOpen(url: string): void; children: string }) {
  return <TextButton onPress={() => props.onOpen(props.url)}>{props.children}</TextButton>;
}
