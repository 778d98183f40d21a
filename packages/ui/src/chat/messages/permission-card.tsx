import { ActionButton, type ActionButtonProps } from "@kyr/core/buttons/action-button.tsx";
import { TextInput } from "@kyr/core/fields/text-input.tsx";
import type { PendingUiRequest, UiDecision } from "@kyr/desktop-protocol/records.ts";
import { guardFromStrayPresses } from "@kyr/node-kit/press-guard.ts";
import { useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import {
  Card,
  CardContent,
  CardDescription,
  CardFooter,
  CardHeader,
  CardTitle,
} from "../../components/card.tsx";
import type { Draft } from "../../lib/draft.ts";

interface PermissionCardProps {
  readonly request: PendingUiRequest;
  /** The answer has been taken. Until then the card stays active, also after a press. */
  readonly resolved?: boolean;
  /** What stands in the field. Whoever takes the answer empties it. */
  readonly draft: Draft;
  readonly onDecision: (decision: UiDecision) => void;
}

/** The whole card is dimmed, so the pale colours of disabled controls would be illegible. */
const RESOLVED_LOOK = "opacity-60 [&_button]:text-muted-foreground [&_input]:text-foreground";

/**
 * A question of the agent: to allow an action, to pick an option or to type a value. It takes no press
 * that was meant for what was there before.
 */
export function PermissionCard(props: PermissionCardProps) {
  const { request, resolved = false, draft } = props;
  const { method, title, message, options = [], placeholder } = request;
  const typed = useSyncExternalStore(draft.subscribe, draft.read);
  const [given, setGiven] = useState("");
  const value = resolved ? given : typed;
  const card = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => (resolved ? undefined : guardFromStrayPresses(card.current!)), [resolved]);
  const onDecision = (decision: UiDecision) => {
    setGiven(typed);
    props.onDecision(decision);
  };
  const decides = (decision: UiDecision): ActionButtonProps => ({
    className: "ui-compact",
    isDisabled: resolved,
    onPress: () => onDecision(decision),
  });
  return (
    <Card
      ref={card}
      role="group"
      aria-label={title}
      aria-disabled={resolved || undefined}
      className={`wrap-anywhere rounded-lg! border-brand/20 bg-brand-tint/50! transition-opacity ${resolved ? RESOLVED_LOOK : "aria-disabled:[&_button]:opacity-60"}`}
    >
      <CardHeader className="pb-3">
        <CardTitle>{title}</CardTitle>
        {message && <CardDescription className="whitespace-pre-wrap">{message}</CardDescription>}
      </CardHeader>
      {method === "select" && options.length > 0 && (
        <CardContent className="flex flex-wrap gap-2 pb-3">
          {options.map((option, index) => (
            <ActionButton
              // biome-ignore lint/suspicious/noArrayIndexKey: options never move, and may repeat
              key={index}
              {...decides({ kind: "value", value: option })}
              className="ui-compact h-auto max-w-full whitespace-normal bg-card text-left enabled:hover:bg-accent"
              variant="secondary"
              label={option}
            />
          ))}
        </CardContent>
      )}
      {method === "input" && (
        <CardContent className="pb-3">
          <TextInput
            aria-label={title}
            inputClassName="bg-card"
            value={value}
            placeholder={placeholder}
            isDisabled={resolved}
            onChange={draft.set}
            onKeyDown={(event) => {
              if (event.key !== "Enter" || event.nativeEvent.isComposing)
                return event.continuePropagation();
              // Otherwise the field that gets the focus next would also get a line break.
              event.preventDefault();
              onDecision({ kind: "value", value });
            }}
          />
        </CardContent>
      )}
      <CardFooter>
        {method === "confirm" && (
          <>
            <ActionButton {...decides({ kind: "confirm", confirmed: true })} label="Allow" />
            <ActionButton
              {...decides({ kind: "confirm", confirmed: false })}
              variant="error"
              label="Deny"
            />
          </>
        )}
        {method === "input" && (
          <ActionButton {...decides({ kind: "value", value })} label="Submit" />
        )}
        <ActionButton
          {...decides({ kind: "cancel" })}
          className="ui-compact ui-ghost"
          variant="ghost"
          label="Cancel"
        />
      </CardFooter>
    </Card>
  );
}
