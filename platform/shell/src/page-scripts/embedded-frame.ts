interface ConfinementOptions {
  /** The event on `navigation` that says that `document.open` has erased all listeners. */
  reopenedEvent: string;
  /** Whether scripts may copy, which the browser allows them at any click. */
  mayCopy: boolean;
}

/**
 * Restricts the page context of a frame that runs foreign scripts, before they run. They may be
 * hostile and may replace any built-in, so everything that is needed later is taken now.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function confineEmbeddedFrame({ reopenedEvent, mayCopy }: ConfinementOptions): void {
  const { apply, construct } = Reflect;
  const { open, write, writeln, execCommand } = Document.prototype;
  const { toLowerCase } = String.prototype;
  const windowOf = Object.getOwnPropertyDescriptor(Document.prototype, "defaultView")!.get!;
  const { preventDefault, stopImmediatePropagation } = Event.prototype;
  const targetOf = Object.getOwnPropertyDescriptor(Event.prototype, "target")!.get!;
  const listen = addEventListener.bind(window);
  const dispatch = window.navigation.dispatchEvent.bind(window.navigation);
  const reopened = new Event(reopenedEvent);

  // Cookies can be shared by all hosts of a scheme. The browser turns off `document.cookie` only.
  Reflect.deleteProperty(window, "cookieStore");

  // Each message, uncaught error or worker costs time in the browser process, which all pages need.
  const MOST_PER_SECOND = 50;
  const now = performance.now.bind(performance);
  const [mayLog, mayReport] = [createThrottle(), createThrottle()];
  for (const [name, method] of Object.entries(console)) {
    if (name === "context") Reflect.deleteProperty(console, name);
    else if (typeof method === "function" && name !== "createTask")
      Reflect.set(
        console,
        name,
        (...values: unknown[]) => mayLog() && apply(method, console, values),
      );
  }

  /** Returns a function that is true for the first calls of each second. */
  function createThrottle(): () => true | undefined {
    let second = 0;
    let messages = 0;
    return () => {
      if (now() > second + 1000) {
        second = now();
        messages = 0;
      }
      return ++messages <= MOST_PER_SECOND || undefined;
    };
  }

  /** An error over the limit reaches neither the console nor the listeners that would pass it on. */
  function onUncaught(event: Event): void {
    // The error of an element that failed to load passes through the window too.
    if (apply(targetOf, event, []) !== window || mayReport()) return;
    apply(preventDefault, event, []);
    apply(stopImmediatePropagation, event, []);
  }

  function throttleErrors(): void {
    listen("error", onUncaught, true);
    listen("unhandledrejection", onUncaught, true);
  }

  /** Opening a document erases the shell's listeners; they return before the page adds any. */
  function reopen(target: Document, action: () => void): void {
    if (target !== document && apply(windowOf, target, []))
      throw new TypeError("A document can only be opened with its own frame's methods.");
    action();
    throttleErrors();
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

  /** The person's own keys don't pass here. */
  function editWithoutCopying(this: Document, command: string, ...options: [boolean?, string?]) {
    const name = apply(toLowerCase, `${command}`, []);
    return name !== "copy" && name !== "cut" && apply(execCommand, this, [name, ...options]);
  }

  function limitWorkers(Original: typeof Worker): typeof Worker {
    const mayStart = createThrottle();
    const Limited = new Proxy(Original, {
      construct(target, values, newTarget) {
        if (!mayStart()) throw new TypeError("This page has started too many workers.");
        return construct(target, values, newTarget);
      },
    });
    Original.prototype.constructor = Limited;
    return Limited;
  }

  throttleErrors();
  Reflect.deleteProperty(window, "SharedWorker");
  window.Worker = limitWorkers(Worker);
  if (!mayCopy) Document.prototype.execCommand = editWithoutCopying;
  Object.assign(Document.prototype, {
    open(this: Document) {
      reopen(this, () => apply(open, this, []));
      return this;
    },
    write: writer(write),
    writeln: writer(writeln),
  });
}
