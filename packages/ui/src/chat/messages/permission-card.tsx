import { ActionButton, type ActionButtonProps } from "@kyr/core/buttons/action-button.tsx";
import { TextInput } from "@kyr/core/fields/text-input.tsx";
import type { PendingUiRequest, UiDecision } from "@kyr/desktop-protocol/records.ts";
import { guardFromStrayPresses } from "@kyr/node-kit/press-guard.ts";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import {
  Card,
  CardContent,
  CardDescription,
  CardFooter,
  CardHeader,
  CardTitle,
} from "../../components/card.tsx";

interface PermissionCardProps {
  readonly request: PendingUiRequest;
  /** The answer has been taken. Until then the card stays active, also after a press. */
  readonly resolved?: boolean;
  readonly onDecision: (decision: UiDecision) => void;
}

/** What stands in the fields of open questions, by request. A card can leave the screen meanwhile. */
const typedAnswers = new Map<string, string>();

/** The whole card is dimmed, so the pale colours of disabled controls would be illegible. */
const RESOLVED_LOOK = "opacity-60 [&_button]:text-muted-foreground [&_input]:text-foreground";

/**
 * A question of the agent: to allow an action, to pick an option or to type a value. It takes no press
 * that was meant for what was there before.
 */
export function PermissionCard({ request, resolved = false, onDecision }: PermissionCardProps) {
  const { method, title, message, options = [], placeholder } = request;
  const [value, setValue] = useState(() => typedAnswers.get(request.id) ?? "");
  const card = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => (resolved ? undefined : guardFromStrayPresses(card.current!)), [resolved]);
  useEffect(() => {
    if (resolved) typedAnswers.delete(request.id);
  }, [resolved, request.id]);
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
            onChange={(text) => {
              typedAnswers.set(request.id, text);
              setValue(text);
            }}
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
