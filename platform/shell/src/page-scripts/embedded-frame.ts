interface ConfinementOptions {
  /** The event on `navigation` that says that `document.open` has erased all listeners. */
  reopenedEvent: string;
  /**
   * Whether the page's scripts may finish a copy that the person has begun, as viewers do. The browser
   * would let them copy at any click.
   */
  finishesCopies: boolean;
}

/**
 * Restricts the page context of a frame that runs foreign scripts, before they run. They may be
 * hostile and may replace any built-in, so everything that is needed later is taken now.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function confineEmbeddedFrame({ reopenedEvent, finishesCopies }: ConfinementOptions): void {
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
  // It would take the person's next click, wherever that is, and read the colour there.
  Reflect.deleteProperty(window, "EyeDropper");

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

  /**
   * Whether scripts may copy once: in this frame, the person has copied or cut, or opened a context menu,
   * and has done nothing else since. Each listener has one type of event, because a page can forge `event.type`.
   */
  let mayCopy = false;
  /** The next press chooses from the context menu. */
  let isInMenu = false;
  let isCopyingByScript = false;

  function onCopy({ isTrusted }: Event): void {
    // The events of a script's command are trusted too.
    if (isTrusted && !isCopyingByScript) mayCopy = true;
  }

  function onContextMenu({ isTrusted }: Event): void {
    if (isTrusted) mayCopy = isInMenu = true;
  }

  function onPress(): void {
    if (!isInMenu) mayCopy = false;
    isInMenu = false;
  }

  function onTyping(): void {
    mayCopy = false;
  }

  function onBlur(event: Event): void {
    if (apply(targetOf, event, []) === window) mayCopy = false;
  }

  function listenToFrame(): void {
    listen("error", onUncaught, true);
    listen("unhandledrejection", onUncaught, true);
    if (!finishesCopies) return;
    listen("copy", onCopy, true);
    listen("cut", onCopy, true);
    listen("contextmenu", onContextMenu, true);
    listen("pointerdown", onPress, true);
    listen("beforeinput", onTyping, true);
    listen("blur", onBlur, true);
  }

  /** Opening a document erases the shell's listeners; they return before the page adds any. */
  function reopen(target: Document, action: () => void): void {
    if (target !== document && apply(windowOf, target, []))
      throw new TypeError("A document can only be opened with its own frame's methods.");
    action();
    listenToFrame();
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
  function edit(this: Document, command: string, ...options: [boolean?, string?]): boolean {
    const name = apply(toLowerCase, `${command}`, []);
    const copies = name === "copy" || name === "cut";
    // In another frame, the command's events would look like the person's and permit a further copy.
    if (copies && (!mayCopy || this !== document)) return false;
    mayCopy &&= !copies;
    isCopyingByScript = copies;
    try {
      return apply(execCommand, this, [name, ...options]);
    } finally {
      isCopyingByScript = false;
    }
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

  listenToFrame();
  Reflect.deleteProperty(window, "SharedWorker");
  window.Worker = limitWorkers(Worker);
  Document.prototype.execCommand = edit;
  Object.assign(Document.prototype, {
    open(this: Document) {
      reopen(this, () => apply(open, this, []));
      return this;
    },
    write: writer(write),
    writeln: writer(writeln),
  });
}
