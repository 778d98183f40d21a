const IS_APPLE = /Mac|iP(hone|ad)/.test(globalThis.navigator?.platform ?? "");

/** Whether a key press is this chord, such as "Mod+Shift+L". "Mod" is the platform's command key. */
export function matchesChord(event: KeyboardEvent, chord: string): boolean {
  const { modifiers, key } = parse(chord);
  const pressed = { Ctrl: event.ctrlKey, Meta: event.metaKey, Alt: event.altKey };
  if (Object.entries(pressed).some(([name, isDown]) => isDown !== modifiers.includes(name)))
    return false;
  // Many layouts need Shift for a sign or a digit.
  const mayNeedShift = /^[^a-z]$/i.test(key) && !modifiers.includes("Shift");
  if (!mayNeedShift && event.shiftKey !== modifiers.includes("Shift")) return false;
  const isOtherScript = /^[^ -~]$/.test(event.key);
  return (
    event.key.toLowerCase() === key.toLowerCase() || (isOtherScript && event.code === `Key${key}`)
  );
}

/** A chord as this platform writes it. */
export function chordLabel(chord: string): string {
  const { modifiers, key } = parse(chord);
  const signs: Record<string, string> = { Meta: "⌘", Ctrl: "⌃", Alt: "⌥", Shift: "⇧" };
  return IS_APPLE
    ? modifiers.map((name) => signs[name]).join("") + key
    : [...modifiers, key].join("+");
}

function parse(chord: string): { modifiers: string[]; key: string } {
  const parts = chord.split(/\+(?!$)/);
  const key = parts.pop()!;
  return {
    key,
    modifiers: parts.map((name) => (name !== "Mod" ? name : IS_APPLE ? "Meta" : "Ctrl")),
  };
}
