import {
  type ComponentProps,
  createContext,
  type ReactNode,
  useContext,
  useMemo,
  useRef,
  useState,
} from "react";
import { I18nProvider, useLocale } from "react-aria/I18nProvider";
import {
  createMessageFormatter,
  type FormatMessage,
  type MessageCatalogues,
} from "./message-formatter.ts";
import {
  createIssueReporter,
  type IssueReporter,
  type MessageIssue,
  noIssuesSeen,
} from "./message-issues.ts";

interface MessagesContextValue {
  readonly messages: MessageCatalogues;
  /** Absent when issues are not reported. */
  readonly reportMessageIssue?: IssueReporter;
  readonly setLang: (lang: string) => void;
}

/** Without a provider every text is its English default, and issues go to the console. */
const MessagesContext = createContext<MessagesContextValue>({
  messages: {},
  reportMessageIssue: createIssueReporter(noIssuesSeen(), () => undefined),
  setLang: () => {},
});

export interface MessagesProviderProps extends ComponentProps<typeof I18nProvider> {
  readonly messages?: MessageCatalogues;
  /** Whether issues are logged at all when there is no `onMessageIssue`; true by default. */
  readonly shouldLogMissingMessages?: boolean;
  readonly onMessageIssue?: (issue: MessageIssue) => void;
  readonly children: ReactNode;
}

const NO_MESSAGES: MessageCatalogues = {};

/** Gives the components below their texts in other languages. */
export function MessagesProvider({
  messages = NO_MESSAGES,
  shouldLogMissingMessages = true,
  onMessageIssue,
  children,
  ...localeProps
}: MessagesProviderProps) {
  const [lang, setLang] = useState(localeProps.locale ?? "");
  const report = useIssueReporter(onMessageIssue, `${lang} ${localeProps.locale ?? ""}`);
  const isHeard = onMessageIssue !== undefined || shouldLogMissingMessages;
  const context = useMemo(
    () => ({ messages, reportMessageIssue: isHeard ? report : undefined, setLang }),
    [messages, isHeard, report],
  );
  return (
    <I18nProvider {...localeProps}>
      <MessagesContext value={context}>{children}</MessagesContext>
    </I18nProvider>
  );
}

/** The function that gives a component its texts in the current locale. */
export function useMessageFormatter(): { readonly formatMessage: FormatMessage } {
  const { messages, reportMessageIssue } = useContext(MessagesContext);
  const { locale } = useLocale();
  return useMemo(
    () => ({ formatMessage: createMessageFormatter(messages, locale, reportMessageIssue) }),
    [messages, locale, reportMessageIssue],
  );
}

/** One reporter for the provider's life, which reports issues afresh after a change of language. */
function useIssueReporter(
  onMessageIssue: ((issue: MessageIssue) => void) | undefined,
  language: string,
): IssueReporter {
  const callback = useRef(onMessageIssue);
  // Set at once, since components below report while they render.
  callback.current = onMessageIssue;
  const [seen] = useState(noIssuesSeen);
  const [report] = useState(() => createIssueReporter(seen, () => callback.current));
  const [lastLanguage, setLastLanguage] = useState(language);
  if (lastLanguage !== language) {
    seen.current.clear();
    setLastLanguage(language);
  }
  return report;
}
