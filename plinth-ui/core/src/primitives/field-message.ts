interface FieldMessages {
  readonly description?: unknown;
  readonly errorMessage?: unknown;
  readonly warningMessage?: unknown;
}

/** Which one of its messages a field shows: the most urgent that it has. */
export function selectFieldMessage(props: FieldMessages): keyof FieldMessages | undefined {
  if (props.errorMessage) return "errorMessage";
  if (props.warningMessage) return "warningMessage";
  if (props.description) return "description";
  return undefined;
}

/**
 * The description while it is the message on screen, so that no screen reader reads a hidden one.
 */
export function shownDescription<Description>(
  props: FieldMessages & { readonly description?: Description },
): Description | undefined {
  return selectFieldMessage(props) === "description" ? props.description : undefined;
}
