import type { BootstrapContext } from "./context.ts";
import type { Control, createControls } from "./controls.ts";
import type { createSubmissions } from "./submissions.ts";

/**
 * Runs in canvas pages as source text. Reports what the person has filled in, and fills it in again
 * when the page is loaded anew: its frame is removed whenever something else is on top.
 */
export function createTypedFields(
  { post }: BootstrapContext,
  { findControls, isSwitch, isEditable, textOf, setText }: ReturnType<typeof createControls>,
  { isRepeating, withoutSending, pause }: ReturnType<typeof createSubmissions>,
) {
  const { parent, queueMicrotask, Event: PageEvent, Map: FieldMap } = globalThis;
  const { entries, fromEntries } = Object;
  /** With a large picture in it, a text would take the room of all other fields. */
  const LONGEST_HTML = 100_000;

  /**
   * What stands in the controls that the person has used, the last one last, until the agent has got it. It
   * stays when the page takes a control away, as that of an earlier step. The page's scripts fill in the others
   * when it is loaded.
   */
  const typed = new FieldMap<string, string>();
  /** What is to be filled in again, and has no control yet: scripts may still make it. */
  const awaited = new FieldMap<string, string>();
  let isRestored = false;

  /** `since` is what the person has filled in there meanwhile, if anything. */
  function fill(control: Control, value: string, since: string | undefined): void {
    const present = textOf(control);
    // An option is cleared by choosing another. Pages may fail where none is chosen.
    if (present === value || (control.type === "radio" && value === "false")) return;
    // The person has begun anew while the page was loading, or while this was being sent.
    const isBegunAnew = present !== "" && since !== undefined && since !== value;
    const text = isBegunAnew ? joinedText(control, value, present) : value;
    if (text === undefined) return;
    setText(control, text);
    // These aren't trusted, so they don't count as the person's.
    withoutSending(() => {
      for (const type of isSwitch(control) ? ["click", "input", "change"] : ["input", "change"]) {
        control.dispatchEvent(new PageEvent(type, { bubbles: true }));
      }
    });
  }

  /** Undefined where the present text has to stay as it is. */
  function joinedText(control: Control, value: string, present: string): string | undefined {
    if (present.includes(value.trim())) return undefined;
    if (isEditable(control)) return value + present;
    return /^text/.test(control.type) ? `${value} ${present}` : undefined;
  }

  /**
   * One after the other, as the person has used them, because the page may change a control for what stands in
   * another.
   */
  function restore(): void {
    if (awaited.size === 0) return;
    const present = findControls();
    for (const [key, value] of awaited) {
      const control = present.get(key);
      if (!control) continue;
      // The page has just replaced its controls, and calls this again for them.
      if (!control.isConnected) return;
      awaited.delete(key);
      fill(control, value, typed.get(key));
      typed.set(key, textOf(control));
    }
  }

  /** Takes the control that the person has just changed, if that is why. */
  function report(changed?: EventTarget | null): void {
    // The page may click other boxes for one that is filled in, and such clicks look like the person's.
    if (isRepeating()) return;
    const present = findControls();
    for (const key of typed.keys()) {
      // While others of its name are there, the page has only made their list shorter.
      if (!present.has(key) && present.has(key.replace(/\d+$/, "0"))) typed.delete(key);
    }
    const used = [...present].find(([, control]) => control === changed);
    // The page may tick or clear the others of a form for one.
    const usedForm = isRestored && used && isSwitch(used[1]) ? used[1].form : undefined;
    for (const [key, control] of present) {
      const isTaken = typed.has(key) || (isSwitch(control) && control.form === usedForm);
      if (isTaken) typed.set(key, textOf(control));
    }
    if (used) {
      const [key, control] = used;
      // Moves to the end.
      typed.delete(key);
      if (!isEditable(control) || control.innerHTML.length <= LONGEST_HTML) {
        typed.set(key, textOf(control));
      }
    }
    if (isRestored) post({ type: "canvas:fields", fields: fromEntries([...typed, ...awaited]) });
  }

  return {
    restore,
    report,
    /** The page or the person has emptied a form. */
    forget(form: EventTarget | null): void {
      for (const [key, control] of findControls()) if (control.form === form) typed.delete(key);
      // A script may empty a form just before it sends what stood there, which is kept until the agent has it.
      queueMicrotask(report);
    },
    receive({ source, data }: MessageEvent): void {
      if (source !== parent) return;
      if (data?.type === "canvas:taken") {
        for (const [key, value] of entries<string>(data.fields)) {
          if (typed.get(key) === value) typed.delete(key);
        }
      } else if (data?.type === "canvas:fill") {
        const fields = entries<string>(data.fields);
        if (fields.length > 0) pause();
        for (const [key, value] of fields) awaited.set(key, value);
        restore();
        isRestored = true;
      } else return;
      report();
    },
  };
}
