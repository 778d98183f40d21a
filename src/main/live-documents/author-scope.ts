/** The page global that holds the author-scope runtime once a script has installed it. */
export const AUTHOR_SCOPE_GLOBAL = "__kyrAuthorScope";

/** What a mounted viewer offers to scripts: `instance`, or `document`, `editor` and more. */
export type ViewerContext = Readonly<Record<string, unknown>>;

/** The agent that runs a script. */
export interface ScopeParticipant {
  author: string;
  /** When it began its turn, in milliseconds since 1970. */
  agentSince?: number | undefined;
}

/** Records a script's edits under the agent's name and restores the person's name afterwards. */
export interface AuthorScopeRuntime {
  /** Starts a scope and returns the context that the script should see. */
  enter(token: string, participant: ScopeParticipant, context: ViewerContext): ViewerContext;
  /** Ends a scope. The person's labels return when the last one has ended. */
  exit(token: string): void;
}

interface EngineDocument {
  getParticipant(): object;
  setParticipant(participant: object): void;
}

interface EngineEditor {
  getAuthor(): unknown;
  setAuthor(author: unknown): void;
}

/** Runs in pages as source text, so it may use nothing from outside its own body. */
function createAuthorScopeRuntime(): AuthorScopeRuntime {
  const activeTokens = new Set<string>();
  const participantsBefore = new Map<EngineDocument, object>();
  const authorsBefore = new Map<EngineEditor, unknown>();
  const wrappedBy = new WeakMap<object, object>();
  let ambient: ScopeParticipant | undefined;

  const isObject = (value: unknown): value is Record<PropertyKey, unknown> =>
    typeof value === "object" && value !== null;
  const offers = (value: unknown, ...names: string[]) =>
    isObject(value) && names.every((name) => typeof value[name] === "function");
  const isDocument = (value: unknown): value is EngineDocument =>
    offers(value, "transaction", "getParticipant");
  const isEditor = (value: unknown): value is EngineEditor =>
    offers(value, "getAuthor", "setAuthor");
  const isWrapper = (value: unknown) => isObject(value) && wrappedBy.has(value);
  const unwrap = (value: unknown) => (isObject(value) && wrappedBy.get(value)) || value;

  function relabelDocument(document: EngineDocument): void {
    // An abandoned script runs on after its scope, and nothing would undo its labels.
    if (ambient === undefined || participantsBefore.has(document)) return;
    const participant = document.getParticipant();
    participantsBefore.set(document, participant);
    document.setParticipant({ ...participant, ...ambient });
  }

  function unwrapArgument(value: unknown): unknown {
    if (isWrapper(value) || !isObject(value)) return unwrap(value);
    const isPlain = [Object.prototype, null].includes(Object.getPrototypeOf(value));
    if (!isPlain || !Object.values(value).some(isWrapper)) return value;
    return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, unwrap(item)]));
  }

  function createWrap(author: string) {
    const wrappers = new WeakMap<object, object>();

    function adopt(result: unknown, target: object): unknown {
      if (result === target) return wrap(target);
      if (offers(result, "then")) {
        return (result as PromiseLike<unknown>).then((settled) => adopt(settled, target));
      }
      return isDocument(result) || offers(result, "loadDocument") ? wrap(result) : result;
    }

    function call(target: Record<PropertyKey, unknown>, name: PropertyKey, given: unknown[]) {
      const args = given.map(unwrapArgument);
      const [first, second] = args;
      if (name === "transaction" && isDocument(target) && isObject(second) && second.review) {
        args[1] = { ...second, review: { ...second.review, author } };
      }
      if (name === "setCurrentDocument" && isDocument(first)) relabelDocument(first);
      return adopt(Reflect.apply(target[name] as () => unknown, target, args), target);
    }

    function wrap(target: unknown): unknown {
      if (!isObject(target) || isWrapper(target)) return target;
      const known = wrappers.get(target);
      if (known) return known;
      if (isDocument(target)) relabelDocument(target);
      const functions = new Map<PropertyKey, unknown>();
      // A proxy directly over a frozen object could not replace its functions.
      const wrapper = new Proxy(Object.create(target), {
        get(_, name) {
          if (typeof target[name] !== "function") return target[name];
          if (!functions.has(name)) {
            functions.set(name, (...args: unknown[]) => call(target, name, args));
          }
          return functions.get(name);
        },
        set: (_, name, value) => Reflect.set(target, name, unwrap(value)),
      });
      wrappers.set(target, wrapper);
      wrappedBy.set(wrapper, target);
      return wrapper;
    }

    return wrap;
  }

  return {
    enter(token, participant, context) {
      const { author } = participant;
      activeTokens.add(token);
      ambient = participant;
      const { editor } = context;
      if (isEditor(editor) && !authorsBefore.has(editor)) {
        authorsBefore.set(editor, editor.getAuthor());
        editor.setAuthor(author);
      }
      const wrap = createWrap(author);
      const scoped = {};
      for (const name of Object.keys(context)) {
        const isEngineObject = name === "document" || name === "editor";
        const get = () => (isEngineObject ? wrap(context[name]) : context[name]);
        Object.defineProperty(scoped, name, { enumerable: true, get });
      }
      return scoped;
    },
    exit(token) {
      if (!activeTokens.delete(token) || activeTokens.size > 0) return;
      ambient = undefined;
      const editors = [...authorsBefore];
      const documents = [...participantsBefore];
      authorsBefore.clear();
      participantsBefore.clear();
      // An editor may pass its author on to its document, so the editor's is restored last.
      for (const [document, participant] of documents) document.setParticipant(participant);
      for (const [editor, author] of editors) editor.setAuthor(author);
    },
  };
}

/** Source text of an expression whose value is a new `AuthorScopeRuntime`. */
export const AUTHOR_SCOPE_RUNTIME = `(${createAuthorScopeRuntime})()`;
