/**
 * Restricts the page context of a frame that a page embeds, before its scripts run. Those may be
 * hostile and may replace any built-in, so everything that is needed later is taken now.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function confineEmbeddedFrame({ reopenedEvent }: { reopenedEvent: string }): void {
  const { apply } = Reflect;
  const { open, write, writeln } = Document.prototype;
  const windowOf = Object.getOwnPropertyDescriptor(Document.prototype, "defaultView")!.get!;
  const dispatch = window.navigation.dispatchEvent.bind(window.navigation);
  const reopened = new Event(reopenedEvent);

  // Cookies can be shared by all hosts of a scheme. The browser turns off `document.cookie` only.
  Reflect.deleteProperty(window, "cookieStore");

  // Each message takes time in the browser's main process, which blocks all pages.
  const MESSAGES_PER_SECOND = 50;
  const now = performance.now.bind(performance);
  let second = 0;
  let messages = 0;
  for (const [name, method] of Object.entries(console)) {
    if (name === "context") Reflect.deleteProperty(console, name);
    else if (typeof method === "function" && name !== "createTask")
      Reflect.set(
        console,
        name,
        (...values: unknown[]) => mayLog() && apply(method, console, values),
      );
  }

  function mayLog(): true | undefined {
    if (now() > second + 1000) {
      second = now();
      messages = 0;
    }
    return ++messages <= MESSAGES_PER_SECOND || undefined;
  }

  /** Opening a document erases the frame guard's listeners; they return before the page adds any. */
  function reopen(target: Document, action: () => void): void {
    if (target !== document && apply(windowOf, target, []))
      throw new TypeError("A document can only be opened with its own frame's methods.");
    action();
    dispatch(reopened);
  }

  function writer(original: typeof write) {
    return function (this: Document, ...parts: unknown[]): void {
      let text = "";
      for (let index = 0; index < parts.length; index++) text += `${parts[index]}`;
      // An empty write opens the document if need be, without running a script.
      reopen(this, () => apply(write, this, [""]));
      apply(original, this, [text]);
    };
  }

  Object.assign(Document.prototype, {
    open(this: Document) {
      reopen(this, () => apply(open, this, []));
      return this;
    },
    write: writer(write),
    writeln: writer(writeln),
  });
}
