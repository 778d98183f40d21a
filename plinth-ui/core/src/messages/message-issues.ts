interface IssueBase {
  readonly locale: string;
  /** What is wrong, for the developer. */
  readonly message: string;
}

/** A problem with a message that a developer should fix. A fallback text is shown meanwhile. */
export type MessageIssue = IssueBase &
  (
    | { readonly code: "no-catalog-for-locale" }
    | { readonly code: "missing-message" | "deprecated-message-id"; readonly id: string }
    | {
        readonly code: "malformed-message";
        readonly id: string;
        readonly error: unknown;
        /** Where the broken template came from. */
        readonly source: "catalog" | "defaultMessage";
      }
  );

/** Reports an issue once per key. The issue is only created when it is reported. */
export type IssueReporter = (key: string, makeIssue: () => MessageIssue) => void;

/**
 * The keys of reported issues, in two generations: when the newer one is full, the older is
 * forgotten, so that a page that runs for weeks doesn't collect keys without end.
 */
export interface SeenIssues {
  current: Set<string>;
  previous: Set<string>;
}

const GENERATION_SIZE = 1000;

export function noIssuesSeen(): SeenIssues {
  return { current: new Set(), previous: new Set() };
}

/** Reports to the callback that is current at that time, or to the console where there is none. */
export function createIssueReporter(
  seen: SeenIssues,
  getCallback: () => ((issue: MessageIssue) => void) | undefined,
): IssueReporter {
  return (key, makeIssue) => {
    if (seen.current.has(key) || seen.previous.has(key)) return;
    if (seen.current.size >= GENERATION_SIZE) {
      seen.previous = seen.current;
      seen.current = new Set();
    }
    seen.current.add(key);
    deliver(makeIssue(), getCallback());
  };
}

function deliver(issue: MessageIssue, callback: ((issue: MessageIssue) => void) | undefined) {
  if (!callback) {
    console.warn(`PLU 🌍: ${issue.message}`, ...("error" in issue ? [issue.error] : []));
    return;
  }
  try {
    callback(issue);
  } catch (error) {
    console.error("PLU 🌍: `onMessageIssue` threw; the issue it was given was dropped.", error);
  }
}
