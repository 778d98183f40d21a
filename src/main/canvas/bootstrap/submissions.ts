import type { BootstrapContext } from "./context.ts";

interface Submission {
  trigger?: unknown;
  mode?: unknown;
  payload?: unknown;
}

/** A form as it stood when the person sent it. */
interface SentForm {
  event: SubmitEvent;
  send: (payload: unknown) => void;
  answers: Answer[];
}

interface Answer {
  name: string;
  value: FormDataEntryValue;
  /** The text field that it comes from, if the page's listeners may still fill that in. */
  openField: HTMLInputElement | undefined;
}

/**
 * Runs in canvas pages as source text. Turns triggers, forms and `kyrCanvas.send` into messages for
 * the agent; whatever it can't send, it reports.
 */
export function createSubmissions(context: BootstrapContext) {
  const { settings, post, reportError, show, formNames } = context;
  const {
    FormData,
    HTMLFormElement,
    Map: FieldMap,
    setTimeout,
    String: textOf,
    WeakMap: FormMap,
  } = globalThis;
  const { parse, stringify } = JSON;
  const { fromEntries } = Object;
  const { isFinite: isFiniteNumber } = Number;
  const encoder = new TextEncoder();
  const { modes, maxTriggerLength, maxPayloadBytes } = settings;

  let isRepeating = false;
  let isPaused = false;
  /** Whether the page is just being told of the second click of a double click. */
  let isSecondClick = false;
  /** What the person has clicked last. */
  let clicked: EventTarget | null = null;
  /** What has started the agent since the last single click. */
  let started: { by: EventTarget | null; trigger: string; json: string } | undefined;
  const sentForms = new FormMap<EventTarget, SentForm>();
  /** What listeners have filled in. They may do so again when the form is sent once more. */
  const filledIn = new FormMap<Element, string>();

  function refuse(reason: string): undefined {
    reportError(`canvas submission refused: ${reason}`);
    // The page may empty its fields all the same, so it gets again what is kept of them. A page that is
    // still loading gets that anyway.
    if (document.readyState === "complete") post({ type: "canvas:ready" });
  }

  function send({ trigger, mode, payload = {} }: Submission = {}, form?: string): void {
    if (isRepeating || (isPaused && mode !== "note")) return;
    if (typeof trigger !== "string" || trigger === "") {
      refuse('a trigger needs a non-empty name (data-kyr-send="...")');
    } else if (trigger.length > maxTriggerLength) {
      refuse(`trigger "${trigger.slice(0, 32)}..." is longer than ${maxTriggerLength} characters`);
    } else if (typeof mode !== "string" || !modes.includes(mode)) {
      refuse(`mode must be one of ${modes.join(", ")} and there is no default; got ${show(mode)}`);
    } else {
      const json = jsonOrRefusal(payload);
      if (json === undefined) return;
      if (mode === "run") {
        // Who double-clicks a button wants its work done once. Where the first click has brought another
        // button under the pointer, such as that of a list's next row, the second one is for that.
        const isSame = started?.by === clicked || started?.json === json;
        if (isSecondClick && started?.trigger === trigger && isSame) return;
        started = { by: clicked, trigger, json };
      }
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

  function answersIn(form: HTMLFormElement, submitter: HTMLElement | null): Answer[] {
    const enabled = document.querySelectorAll<HTMLInputElement>("input:enabled, textarea:enabled");
    const fields = [...enabled].filter((field) => field.form === form);
    // Both are in the order of the page, which tells fields of the same name apart.
    return [...new FormData(form, submitter)].map(([name, value]) => {
      const index = fields.findIndex((field) => field.name === name && field.value === value);
      const [field] = index < 0 ? [] : fields.splice(index, 1);
      return { name, value, openField: field && isOpen(field) ? field : undefined };
    });
  }

  /** Whether nothing stands in the field, or what listeners had filled in the last time. */
  const isOpen = (field: HTMLInputElement): boolean =>
    (field.value === "" && field.defaultValue === "") || filledIn.get(field) === field.value;

  /** Returns what sends a payload for the trigger that the element is now. */
  function senderOf(element: Element): SentForm["send"] {
    const trigger = element.getAttribute("data-kyr-send");
    const mode = element.getAttribute("data-kyr-mode");
    const form = formNames().get(element);
    return (payload) => send({ trigger, mode, payload }, form);
  }

  return {
    send,

    isRepeating: () => isRepeating,

    /** For events that repeat what the person did earlier: the page has sent its messages then. */
    withoutSending(work: () => void): void {
      isRepeating = true;
      work();
      isRepeating = false;
    },

    /**
     * The page may answer repeated events after a delay, so it can't start the agent or submit a form until the
     * person presses something in it. Its other notes may tell what they typed just before they left.
     */
    pause(): void {
      isPaused = true;
    },

    noticePress({ isTrusted, type, detail, target }: UIEvent): void {
      if (!isTrusted) return;
      isPaused = false;
      if (type !== "click") return;
      clicked = target;
      isSecondClick = detail > 1;
      if (!isSecondClick) started = undefined;
      else {
        setTimeout(() => {
          isSecondClick = false;
        });
      }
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
      if (!isAnswer) return;
      // The page's listeners may empty the form, though nothing is sent.
      if (isPaused || isRepeating) event.stopImmediatePropagation();
      sentForms.set(form, {
        event,
        send: senderOf(form),
        answers: answersIn(form, submitter),
      });
    },

    /** Whether the page's listeners are just being told that the person has sent the form. */
    isBeingSent(form: EventTarget): boolean {
      return !!sentForms.get(form)?.event.eventPhase;
    },

    /** Comes after the page's own listeners. They can only fill in fields that nobody else has. */
    handleSubmit(event: SubmitEvent): void {
      const sent = sentForms.get(event.target!);
      if (sent?.event !== event) return;
      const payload = new FieldMap<string, string | string[]>();
      for (const { name, value: before, openField } of sent.answers) {
        const value = openField?.value ?? before;
        if (typeof value !== "string") {
          refuse(`field "${name}" is a file, which a canvas submission cannot carry`);
          return;
        }
        if (openField && value !== "") filledIn.set(openField, value);
        const others = payload.get(name);
        payload.set(name, others === undefined ? value : [others, value].flat());
      }
      sent.send(fromEntries(payload));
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
      senderOf(trigger)(payload);
      return true;
    },
  };
}
