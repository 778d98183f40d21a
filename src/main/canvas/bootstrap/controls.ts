import type { BootstrapContext } from "./context.ts";

/** A piece of the page that the person can write in, as in a draft. */
type EditableText = HTMLElement & Partial<Record<"type" | "name" | "form" | "value", undefined>>;
export type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement | EditableText;

/**
 * Runs in canvas pages as source text. Finds what the person can fill in on a page. What stands in a control is
 * a text, whatever its kind.
 */
export function createControls({ formNames }: BootstrapContext) {
  const { Map: ControlMap } = globalThis;
  const { stringify } = JSON;
  const CONTROLS = "input, textarea, select, [contenteditable]:not([contenteditable=false])";

  /**
   * The controls by their form, their name, and their place among those of that name. Switches also go by
   * their value, because a page may give the options of its next question the same name.
   */
  function findControls(): Map<string, Control> {
    const found = new ControlMap<string, Control>();
    const places = new ControlMap<string, number>();
    const forms = formNames();
    // The viewers of documents have theirs in a shadow tree or a frame, where this doesn't find them.
    for (const control of document.querySelectorAll<Control>(CONTROLS)) {
      if (/^(password|file|hidden|submit|button|image|reset)$/.test(control.type ?? "")) continue;
      const form = forms.get((isEditable(control) ? control.closest("form") : control.form)!) ?? "";
      const option = isSwitch(control) ? [control.value] : isEditable(control) ? ["html"] : [];
      const name = stringify([form, control.name || control.id, ...option]);
      const place = places.get(name) ?? 0;
      places.set(name, place + 1);
      found.set(`${name} ${place}`, control);
    }
    return found;
  }

  const isSwitch = (control: Control): control is HTMLInputElement =>
    control.type === "checkbox" || control.type === "radio";

  const isEditable = (control: Control): control is EditableText => control.type === undefined;

  function textOf(control: Control): string {
    if (isEditable(control)) return control.innerHTML;
    if ("options" in control) return stringify([...control.options].map((each) => each.selected));
    return isSwitch(control) ? `${control.checked}` : control.value;
  }

  function setText(control: Control, text: string): void {
    if (isEditable(control)) control.innerHTML = text;
    else if ("options" in control) {
      const chosen = text.slice(1, -1).split(",");
      for (const [index, option] of [...control.options].entries()) {
        option.selected = chosen[index] === "true";
      }
    } else if (isSwitch(control)) control.checked = text === "true";
    else control.value = text;
  }

  return { findControls, isSwitch, isEditable, textOf, setText };
}
