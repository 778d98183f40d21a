import type { BootstrapContext } from "./context.ts";

interface Submission {
  trigger?: unknown;
  mode?: unknown;
  payload?: unknown;
}

/** The values of a form's fields by their names. */
type FormFields = Map<string, FormDataEntryValue[]>;

/**
 * Runs in canvas pages as source text. Turns triggers, forms and `kyrCanvas.send` into messages for
 * the agent; whatever it can't send, it reports.
 */
export function createSubmissions(context: BootstrapContext) {
  const { settings, post, reportError, show, formNames } = context;
  const { FormData, HTMLFormElement, Map: FieldMap, String: textOf, WeakMap: FormMap } = globalThis;
  const { parse, stringify } = JSON;
  const { fromEntries } = Object;
  const { isFinite: isFiniteNumber } = Number;
  const encoder = new TextEncoder();
  const { modes, maxTriggerLength, maxPayloadBytes } = settings;

  let isPaused = false;
  /** What a form held when the person sent it. Then the page's own listeners run, and may empty it. */
  const submitted = new FormMap<EventTarget, FormFields>();
  /** What it held when one of them has reset it. */
  const beforeReset = new FormMap<EventTarget, FormFields>();

  function refuse(reason: string): undefined {
    reportError(`canvas submission refused: ${reason}`);
    // The page may empty its fields all the same, so it gets again what is kept of them. A page that is
    // still loading gets that anyway.
    if (document.readyState === "complete") post({ type: "canvas:ready" });
  }

  function send({ trigger, mode, payload = {} }: Submission = {}, form?: string): void {
    if (isPaused) return;
    if (typeof trigger !== "string" || trigger === "") {
      refuse('a trigger needs a non-empty name (data-kyr-send="...")');
    } else if (trigger.length > maxTriggerLength) {
      refuse(`trigger "${trigger.slice(0, 32)}..." is longer than ${maxTriggerLength} characters`);
    } else if (typeof mode !== "string" || !modes.includes(mode)) {
      refuse(`mode must be one of ${modes.join(", ")} and there is no default; got ${show(mode)}`);
    } else {
      const json = jsonOrRefusal(payload);
      if (json === undefined) return;
      post({ type: "canvas:submit", mode, trigger, payload: parse(json), form });
    }
  }

  function jsonOrRefusal(payload: unknown): string | undefined {
    let badField: string | undefined;
    let json: string | undefined;
    try {
      json = stringify(payload, (key, value) => {
        if (typeof value === "number" && !isFiniteNumber(value)) badField = key || "(root)";
        return value;
      });
    } catch (error) {
      return refuse(`payload is not JSON (${textOf(error)})`);
    }
    if (badField !== undefined) {
      return refuse(`payload field "${badField}" is NaN or Infinity, which has no JSON form`);
    }
    if (json === undefined) return refuse("payload has no JSON form (a function or a symbol)");
    if (encoder.encode(json).length <= maxPayloadBytes) return json;
    return refuse(
      `payload is larger than ${maxPayloadBytes} bytes; it is refused whole, not truncated`,
    );
  }

  function fieldsOf(form: HTMLFormElement, submitter?: HTMLElement | null): FormFields {
    const fields: FormFields = new FieldMap();
    for (const [name, value] of new FormData(form, submitter)) {
      const others = fields.get(name);
      if (others) others.push(value);
      else fields.set(name, [value]);
    }
    return fields;
  }

  function sendFrom(element: Element, payload: unknown): void {
    const trigger = element.getAttribute("data-kyr-send");
    const mode = element.getAttribute("data-kyr-mode");
    send({ trigger, mode, payload }, formNames().get(element));
  }

  return {
    send,

    /** For events that repeat what the person did earlier: the page has sent its messages then. */
    withoutSending(work: () => void): void {
      isPaused = true;
      work();
      isPaused = false;
    },

    /**
     * Comes before the page's own listeners. A page has nowhere to post to. A form that only closes its
     * dialog is left alone.
     */
    beginSubmit(event: SubmitEvent): void {
      const { target: form, submitter } = event;
      if (!(form instanceof HTMLFormElement)) return;
      const method = submitter?.getAttribute("formmethod") ?? form.getAttribute("method");
      const isAnswer = form.hasAttribute("data-kyr-send");
      if (method?.toLowerCase() !== "dialog" || isAnswer) event.preventDefault();
      submitted.delete(form);
      beforeReset.delete(form);
      if (isAnswer) submitted.set(form, fieldsOf(form, submitter));
    },

    noteReset(form: EventTarget | null): void {
      if (form instanceof HTMLFormElement) beforeReset.set(form, fieldsOf(form));
    },

    /** Comes after the page's own listeners, which may have filled in more. */
    handleSubmit({ target: form }: Event): void {
      const fields = form && submitted.get(form);
      if (!fields || !(form instanceof HTMLFormElement)) return;
      for (const [name, values] of beforeReset.get(form) ?? fieldsOf(form)) {
        const isEmptied = values.length < (fields.get(name)?.length ?? 0) || !values.some(Boolean);
        if (!isEmptied || !fields.has(name)) fields.set(name, values);
      }
      const payload = new FieldMap<string, string | string[]>();
      for (const [name, values] of fields) {
        const texts = values.filter((value) => typeof value === "string");
        if (texts.length < values.length) {
          refuse(`field "${name}" is a file, which a canvas submission cannot carry`);
          return;
        }
        payload.set(name, texts.length === 1 ? texts[0]! : texts);
      }
      sendFrom(form, fromEntries(payload));
    },

    /**
     * Returns whether the click was on a trigger. Forms don't count: a citation link inside one
     * would otherwise navigate the frame away from the page.
     */
    handleClick(event: Event, target: Element): boolean {
      const trigger = target.closest("[data-kyr-send]");
      if (!trigger || trigger instanceof HTMLFormElement) return false;
      if (trigger.closest("form[data-kyr-send]")) return true;
      event.preventDefault();
      let payload: unknown;
      try {
        payload = parse(trigger.getAttribute("data-kyr-payload") ?? "{}");
      } catch (error) {
        refuse(`data-kyr-payload is not valid JSON (${textOf(error)})`);
        return true;
      }
      sendFrom(trigger, payload);
      return true;
    },
  };
}
