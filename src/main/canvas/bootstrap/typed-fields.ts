import type { BootstrapContext } from "./context.ts";

type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/**
 * Runs in canvas pages as source text. Reports what the person has filled in, and fills it in again
 * when the page is loaded anew: its frame is removed whenever something else is on top.
 */
export function createTypedFields({ post }: BootstrapContext) {
  const { parent, Map: FieldMap } = globalThis;
  const { parse, stringify } = JSON;
  const { entries, fromEntries } = Object;

  /** What was filled in before, and has no control yet: scripts may still make it. */
  const awaited = new FieldMap<string, string>();
  /** What the agent has got. It stays in its control, but need not be kept. */
  const taken = new FieldMap<string, string>();
  let isRestored = false;

  /** The controls by the trigger of their form, their name, and their place among those of that name. */
  function controls(): Map<string, Control> {
    const found = new FieldMap<string, Control>();
    const places = new FieldMap<string, number>();
    for (const control of document.querySelectorAll<Control>("input, textarea, select")) {
      if (/^(password|file|hidden|submit|button|image|reset)$/.test(control.type)) continue;
      const trigger = control.closest("form[data-kyr-send]")?.getAttribute("data-kyr-send") ?? "";
      const name = stringify([trigger, control.name || control.id]);
      const place = places.get(name) ?? 0;
      places.set(name, place + 1);
      found.set(`${name} ${place}`, control);
    }
    return found;
  }

  const isSwitch = (control: Control): control is HTMLInputElement =>
    control.type === "checkbox" || control.type === "radio";

  function textOf(control: Control): string {
    if ("options" in control) return stringify([...control.options].map((each) => each.selected));
    return isSwitch(control) ? `${control.checked}` : control.value;
  }

  function initialTextOf(control: Control): string {
    if (!("options" in control)) {
      return isSwitch(control) ? `${control.defaultChecked}` : control.defaultValue;
    }
    const initial = [...control.options].map((each) => each.defaultSelected);
    // A menu shows its first option when the page chooses none.
    if (control.type === "select-one" && !initial.includes(true)) initial[0] = true;
    return stringify(initial);
  }

  /** Fires no event, because a page may send something at each change. */
  function fill(control: Control, value: string): void {
    const isChanged = textOf(control) !== initialTextOf(control);
    if (control.type === "textarea" || control.type === "text") {
      // The person may have begun to write anew while the page was loading.
      control.value = isChanged ? `${value} ${control.value}` : value;
    } else if (isChanged) {
      return;
    } else if ("options" in control) {
      const chosen: boolean[] = parse(value);
      for (const [index, option] of [...control.options].entries()) {
        option.selected = chosen[index] === true;
      }
    } else if (isSwitch(control)) control.checked = value === "true";
    else control.value = value;
  }

  function restore(): void {
    if (awaited.size === 0) return;
    for (const [key, control] of controls()) {
      const value = awaited.get(key);
      if (value === undefined) continue;
      awaited.delete(key);
      fill(control, value);
    }
  }

  function report(): void {
    if (!isRestored) return;
    const fields = new FieldMap(awaited);
    for (const [key, control] of controls()) {
      const value = textOf(control);
      if (value !== initialTextOf(control) && value !== taken.get(key)) fields.set(key, value);
    }
    post({ type: "canvas:fields", fields: fromEntries(fields) });
  }

  return {
    restore,
    report,
    receive({ source, data }: MessageEvent): void {
      if (source !== parent) return;
      if (data?.type === "canvas:taken") {
        for (const [key, value] of entries<string>(data.fields)) taken.set(key, value);
        report();
      } else if (data?.type === "canvas:fill") {
        for (const [key, value] of entries<string>(data.fields)) awaited.set(key, value);
        restore();
        isRestored = true;
      }
    },
  };
}
