/*
 * Renders a sign-in screen and, once signed in, a task list beside the open task's chat and
 * message field. Data comes from the main process in two ways that are joined here: a first
 * request for the auth status, task list or transcript, and then IPC events that update it. Tasks
 * holds which task is open, the folder for the next one and the unsent drafts, and passes them
 * down. What a person sets off runs through an attempt function, which turns a rejected call into
 * a notice. A message to an idle-resumable task first resumes it, and a new task is created before
 * its prompt is sent.
 */
import {
  isWorkspaceCitationHref,
  parseWorkspaceCitation,
} from "@kyr/agent-protocol/citation-link.ts";
import { textOfChatMessage } from "@kyr/agent-protocol/projection.ts";
import { useSeededTranscript } from "@kyr/agent-ui/chat/use-transcript.ts";
import { useIpc } from "@kyr/agent-ui/ipc-context.tsx";
import { InlineAlert } from "@kyr/core/alert/inline-alert.tsx";
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { ActionButtonVariant } from "@kyr/core/buttons/action-button-styles.css.ts";
import { TextInput } from "@kyr/core/fields/text-input.tsx";
import { Box } from "@kyr/core/primitives/box.tsx";
import { ProgressSpinner } from "@kyr/core/primitives/progress-spinner.tsx";
import { Text } from "@kyr/core/primitives/text.tsx";
import { ThemeProvider } from "@kyr/core/theme/theme-provider.tsx";
import { TAVRI_PAYMENTS_URL } from "@kyr/desktop-protocol/billing-rules.ts";
import {
  type ErrorPresentation,
  presentIpcError,
} from "@kyr/desktop-protocol/present-ipc-error.ts";
import type {
  AgentDescriptor,
  ChatMessage,
  ChatPart,
  PendingUiRequest,
  TavriAuthStatus,
  UiDecision,
} from "@kyr/desktop-protocol/records.ts";
import {
  createContext,
  type MouseEvent,
  memo,
  type ReactNode,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import Markdown from "react-markdown";
import remarkGfm from "remark-gfm";

/** The whole road on one plain page: sign in, choose a folder, and talk with agents about it. */
export function ConversationPage() {
  return (
    <ThemeProvider>
      <Box
        className="h-screen"
        backgroundColor="background.primary.subtle"
        color="text.primary"
        typography="body.md.regular"
      >
        <SignInGate />
      </Box>
    </ThemeProvider>
  );
}

/** Does what the person asked for, and keeps the failure of the last such thing to be shown. */
function useAttempts() {
  // One slot for the whole component that uses the hook, so a newer failure replaces an older one.
  // SignInGate and Tasks each have their own, and so show their failures apart.
  const [failure, setFailure] = useState<ErrorPresentation>();
  /** Answers whether the work was done. */
  const attempt = useCallback(async (work: () => Promise<unknown>) => {
    // Cleared before the work starts, so the notice of an earlier failure doesn't stand beside a
    // new try.
    setFailure(undefined);
    try {
      // Called without an await before it, so the work's first steps run in the same tick as the
      // press. openTask relies on this to ask for the resume before the chat is rendered.
      await work();
      return true;
    } catch (error) {
      // The error ends here: callers get false instead of a rejection. That is why they can run
      // clean-up after the await without a try of their own.
      setFailure(presentIpcError(error));
      return false;
    }
  }, []);
  // The attempt function keeps its identity between renders because its callback has no
  // dependencies. Effects and memos that list it therefore don't run again when a failure is set.
  return { failure, attempt };
}

type Attempt = ReturnType<typeof useAttempts>["attempt"];

function FailureNotice({ failure }: { failure: ErrorPresentation | undefined }) {
  return failure && <Trouble title={failure.headline} description={failure.detail} />;
}

function Trouble({ title, description }: { title: string; description?: string | undefined }) {
  return (
    <InlineAlert
      className="wrap-anywhere"
      variant="error"
      arrangement="multi"
      size="md"
      title={title}
      description={description}
    />
  );
}

// Sign-in

/** The tasks stay where they are while the person signs in again. */
function SignInGate() {
  const ipc = useIpc();
  // Undefined until a first answer arrives, which is different from a status that says signed out:
  // the first shows a spinner, or Retry after a failure, and the second just the sign-in button.
  const [status, setStatus] = useState<TavriAuthStatus>();
  /** A sign-in that is started anew leaves the one before to end by itself. */
  const [signInCount, setSignInCount] = useState(0);
  const isSigningIn = signInCount > 0;
  const { failure, attempt } = useAttempts();

  const readStatus = useCallback(
    () => attempt(async () => setStatus(await ipc.getAuthStatus())),
    [ipc, attempt],
  );
  // Reads the status once and then follows the events. The returned function ends the subscription
  // on unmount or when the client changes.
  useEffect(() => {
    void readStatus();
    return ipc.on((event) => {
      if (event.type === "auth-changed") setStatus(event.status);
    });
  }, [ipc, readStatus]);

  async function signIn() {
    // A count and not a flag, as attempts can overlap. Started twice it goes 0, 1, 2; when the
    // first one ends it is 1, and the page still says that a sign-in is going on.
    setSignInCount((count) => count + 1);
    await attempt(async () => setStatus(await ipc.startSignin()));
    // Reached after a failed sign-in too, since attempt answers false and doesn't throw. Without
    // that the spinner would stay for good.
    setSignInCount((count) => count - 1);
  }

  // Tasks is mounted in either case and just hidden by a class while signed out. Rendering it
  // conditionally would drop the open task, the chosen folder and the drafts, which live in its
  // state.
  const isSignedIn = status?.signedIn === true;
  return (
    <>
      <div className={isSignedIn ? "contents" : "hidden"}>
        <Tasks email={status?.identity?.email} />
      </div>
      {!isSignedIn && (
        <main className="mx-auto flex h-full max-w-md flex-col justify-center gap-6 p-8">
          <Box elementType="h1" typography="heading.h1.semibold">
            Tessary
          </Box>
          <Text elementType="p" type="body" size="lg">
            Agents that read, write, and reason over the documents in a workspace you choose.
          </Text>
          <FailureNotice failure={failure} />
          {!status && !failure ? (
            <ProgressSpinner label="Checking sign-in status…" />
          ) : (
            <div className="flex gap-2">
              {failure && (
                <ActionButton variant="secondary" size="md" label="Retry" onPress={readStatus} />
              )}
              <ActionButton
                className="flex-1"
                size="md"
                label={isSigningIn ? "Restart sign-in" : "Sign in to Veltrane Tavri"}
                onPress={signIn}
              />
            </div>
          )}
          {isSigningIn && <ProgressSpinner label="Signing in… Go on in your browser." />}
        </main>
      )}
    </>
  );
}

// Tasks

const STATE_LABELS = {
  working: "working",
  idle: "waiting for you",
  "needs-input": "needs input",
  done: "done",
  error: "error",
};

/**
 * The status goes first, because a task whose folder is gone may still carry a state. A task
 * without a state is called resumable.
 */
function stateLabel({ status, state }: AgentDescriptor): string {
  if (status === "disappeared") return "no longer available";
  return state ? STATE_LABELS[state] : "resumable";
}

function useTaskList(): AgentDescriptor[] {
  const ipc = useIpc();
  const [tasks, setTasks] = useState<AgentDescriptor[]>([]);
  // The listener is set up before the list is asked for, so a change that happens while the list
  // is on its way isn't missed.
  useEffect(() => {
    const stopListening = ipc.on((event) => {
      if (event.type === "agent-updated") {
        // The event's record goes first and so replaces the known one with the same id; a task not
        // known yet is added. Sorting again moves it to its place by last activity.
        setTasks((known) => merged([event.agent], known));
      } else if (event.type === "agent-removed") {
        setTasks((known) => known.filter(({ id }) => id !== event.agentId));
      }
    });
    // Here the known tasks go first: they came by events after the listening began, and the list
    // may have been drawn up before them.
    ipc.listAgents().then((listed) => setTasks((known) => merged(known, listed)), console.error);
    return stopListening;
  }, [ipc]);
  return tasks;
}

/** The tasks of both lists, the latest first. Where both have a task, the first list holds. */
function merged(news: AgentDescriptor[], others: AgentDescriptor[]): AgentDescriptor[] {
  // Decides by id alone, not by comparing lastActivityAt: a record in the first list wins even if
  // its time is the earlier one.
  const newIds = new Set(news.map(({ id }) => id));
  // The sort works on the array just built, so neither argument is changed. That matters because
  // one of them is React state.
  return [...news, ...others.filter(({ id }) => !newIds.has(id))].sort(
    (one, other) => other.lastActivityAt - one.lastActivityAt,
  );
}

/** The place of everything that belongs to a task, in the middle of the window. */
const COLUMN = "mx-auto w-full max-w-3xl px-6";

function Tasks({ email }: { email: string | undefined }) {
  const ipc = useIpc();
  const tasks = useTaskList();
  /** Where the next task works. */
  const [folder, setFolder] = useState<string>();
  // May name a task that isn't in the list, such as one just created whose event is still to come,
  // or one removed since. The page then shows the view for a new task.
  const [openId, setOpenId] = useState<string>();
  // One Map for the life of this component, changed in place and without a render. It outlives the
  // composers, which are remounted with each change of task, and so a draft is there again when
  // its task is reopened.
  const [drafts] = useState<Drafts>(() => new Map());
  // Shared by two children: Composer ties it to its field, and Chat uses it to move the focus
  // there after an answer.
  const messageField = useRef<HTMLTextAreaElement>(null);
  const { failure, attempt } = useAttempts();
  // Looked up anew in each render and not kept as state, so the header, chat and composer follow
  // each update of the record.
  const task = tasks.find(({ id }) => id === openId);

  const chooseFolder = () =>
    attempt(async () => {
      const chosen = await ipc.chooseWorkspaceRoot();
      // A null answer leaves the folder that was chosen before in place.
      if (chosen !== null) setFolder(chosen);
    });

  // Nothing in it can fail, but going through attempt also clears the notice left by the task
  // before. The folder stays, so the next task starts in the same place.
  const startNewTask = useCallback(() => attempt(async () => setOpenId(undefined)), [attempt]);
  useEffect(
    () => ipc.on(({ type }) => type === "new-task-requested" && void startNewTask()),
    [ipc, startNewTask],
  );

  const openTask = ({ id, status, workspaceRoot }: AgentDescriptor) =>
    attempt(async () => {
      // Asked for before the chat, which then waits for it.
      const resumed = status === "idle-resumable" && ipc.resumeAgent(id);
      setOpenId(id);
      // A new task begun after this one will work in the same folder unless another is chosen.
      setFolder(workspaceRoot);
      await resumed;
    });

  const send = (text: string) =>
    attempt(async () => {
      // A saved task has to be running before it can take a prompt. If the resume fails, the
      // prompt isn't sent, attempt answers false and the composer keeps the text.
      if (task?.status === "idle-resumable") await ipc.resumeAgent(task.id);
      if (task) return ipc.sendPrompt(task.id, text);
      if (!folder) return;
      // The folder is fixed at this point: later prompts go by the task's id alone.
      const { id } = await ipc.createAgent({ title: titleOf(text), workspaceRoot: folder });
      // Opened before the prompt is sent, so the person can see the new task while the agent is
      // taking its first message.
      setOpenId(id);
      await ipc.sendPrompt(id, text);
    });

  // There are three views: an open task, a new task in a chosen folder, and the invitation to
  // choose one. Chat and Composer are keyed by the task, so that their own state, such as the page
  // count or the typed text, starts afresh when another is opened.
  return (
    <div className="grid h-full grid-cols-[clamp(10rem,25vw,17rem)_minmax(0,1fr)]">
      <Box className="flex min-h-0 flex-col gap-4 p-4" backgroundColor="background.primary.medium">
        <ActionButton variant="secondary" size="md" label="New task" onPress={startNewTask} />
        <nav
          aria-label="Tasks"
          className="-m-1 flex min-h-0 flex-1 flex-col gap-1 overflow-auto p-1 [scrollbar-width:thin]"
        >
          {tasks.map((one) => (
            <TaskRow key={one.id} task={one} isOpen={one === task} onOpen={openTask} />
          ))}
        </nav>
        <Account email={email} attempt={attempt} />
      </Box>
      {task || folder ? (
        <main className="flex min-h-0 flex-col gap-4 py-5">
          {task ? (
            <TaskHeader title={task.title} root={task.workspaceRoot} />
          ) : (
            <TaskHeader title="New task" root={folder}>
              <ActionButton variant="secondary" label="Change folder…" onPress={chooseFolder} />
            </TaskHeader>
          )}
          {/* Reversed, it stays at its end while the chat grows. */}
          <div className="flex min-h-0 flex-1 flex-col-reverse overflow-auto [scrollbar-gutter:stable_both-edges] [scrollbar-width:thin]">
            <div className={`${COLUMN} flex flex-col gap-4 ${task ? "mb-auto" : "my-auto"}`}>
              {task ? (
                <Chat key={task.id} task={task} messageField={messageField} attempt={attempt} />
              ) : (
                <Greeting />
              )}
            </div>
          </div>
          {/* The chat tells itself how its task ended. */}
          {failure && failure.headline !== task?.error && (
            <div className={COLUMN}>
              <FailureNotice failure={failure} />
            </div>
          )}
          <Composer
            key={task?.id ?? folder}
            task={task}
            drafts={drafts}
            messageField={messageField}
            onSend={send}
            attempt={attempt}
          />
        </main>
      ) : (
        <main className="m-auto flex max-w-md flex-col items-center gap-6 p-8 text-center">
          <Greeting />
          <Text elementType="p" type="body" size="lg">
            Choose a folder with documents. The agent reads them and answers with links to the
            places that it found.
          </Text>
          <ActionButton size="md" label="Choose a folder…" onPress={chooseFolder} />
          <FailureNotice failure={failure} />
        </main>
      )}
    </div>
  );
}

function Greeting() {
  return (
    <Box elementType="h2" className="text-center" typography="heading.h3.semibold">
      What would you like to know?
    </Box>
  );
}

const LONGEST_TITLE = 60;

/** A task is called by the first words of its first message. */
function titleOf(text: string): string {
  // Trimmed first, so blank lines at the start don't make an empty title. "\n\nCompare the
  // leases\nand the annex" gives "Compare the leases".
  const [line = ""] = text.trim().split("\n");
  // The ellipsis counts towards the limit: a line of 75 characters is cut to 59 and gets one more,
  // 60 in all, while a line of exactly 60 stays whole.
  return line.length > LONGEST_TITLE ? `${line.slice(0, LONGEST_TITLE - 1)}…` : line;
}

interface TaskHeaderProps {
  title: string;
  root: string | undefined;
  children?: ReactNode;
}

function TaskHeader({ title, root, children }: TaskHeaderProps) {
  return (
    <header className={`${COLUMN} flex items-center gap-4`}>
      <div className="min-w-0 flex-1 wrap-anywhere">
        <Text elementType="h1" size="lg">
          {title}
        </Text>
        <Text elementType="p" type="helper">
          {root}
        </Text>
      </div>
      {children}
    </header>
  );
}

interface TaskRowProps {
  task: AgentDescriptor;
  isOpen: boolean;
  onOpen: (task: AgentDescriptor) => void;
}

function TaskRow({ task, isOpen, onOpen }: TaskRowProps) {
  // Such a task stays in the list but can't be opened; its tooltip then names the folder instead
  // of repeating the title.
  const isGone = task.status === "disappeared";
  return (
    <Box
      elementType="button"
      type="button"
      className="flex shrink-0 cursor-pointer flex-col text-start disabled:cursor-default disabled:opacity-60"
      padding="md"
      borderRadius="md"
      backgroundColor={isOpen ? "background.secondary.medium" : undefined}
      aria-current={isOpen || undefined}
      title={isGone ? `The folder is gone: ${task.workspaceRoot}` : task.title}
      disabled={isGone}
      onClick={() => onOpen(task)}
    >
      <span className={`w-full truncate ${task.seen ? "" : "font-semibold"}`}>{task.title}</span>
      <Text type="helper">{stateLabel(task)}</Text>
    </Box>
  );
}

/**
 * Failures go to the attempt of Tasks and appear in the main area. Signing out sets no state here:
 * SignInGate changes its view when the auth-changed event arrives.
 */
function Account({ email, attempt }: { email: string | undefined; attempt: Attempt }) {
  const ipc = useIpc();
  return (
    <footer className="flex flex-wrap items-center">
      <Text type="helper" className="w-full truncate px-2">
        {email}
      </Text>
      <ActionButton
        variant="ghost"
        label="Plan and payments"
        onPress={() => attempt(() => ipc.openExternalLink(TAVRI_PAYMENTS_URL))}
      />
      <ActionButton variant="ghost" label="Sign out" onPress={() => attempt(() => ipc.signOut())} />
    </footer>
  );
}

// The chat of a task

function useLiveTranscript(agentId: string): readonly ChatMessage[] {
  const ipc = useIpc();
  const { messages, append, update } = useSeededTranscript(ipc, agentId);
  // Events of other tasks come through here as well. None are filtered out, and each is handed on
  // with its agent id.
  useEffect(
    () =>
      ipc.on((event) => {
        if (event.type === "chat-appended") append(event.agentId, event.message);
        if (event.type === "chat-updated") update(event.agentId, event.messageId, event.parts);
      }),
    [ipc, append, update],
  );
  return messages;
}

/** How many messages are shown at first, and added with each wish for earlier ones. */
const MESSAGE_PAGE = 50;

interface ChatProps {
  task: AgentDescriptor;
  /** Gets the focus when a question has been answered. */
  messageField: RefObject<HTMLTextAreaElement | null>;
  attempt: Attempt;
}

function Chat({ task, messageField, attempt }: ChatProps) {
  const ipc = useIpc();
  const { id, workspaceRoot, state, error, notice, seen } = task;
  const messages = useLiveTranscript(id);
  useEffect(() => {
    // Runs again whenever the record turns unseen while its chat is open. A failure is just
    // logged, as the person asked for nothing here.
    if (!seen) ipc.markSeen(id).catch(console.error);
  }, [ipc, id, seen]);
  useEffect(() => {
    // The sign-in may have ended: then the page asks for a new one.
    if (state === "error") ipc.getAuthStatus().catch(console.error);
  }, [ipc, state]);
  // Counts from the end of the transcript. With 120 messages the last 50 are shown, then 100, then
  // all 120, and the button goes away because 120 is not more than 150.
  const [shownCount, setShownCount] = useState(MESSAGE_PAGE);
  // Memoised because it is the context's value: a new object in each render would make every link
  // and question below render again, in spite of the memo on Message.
  const actions = useMemo<ChatActions>(
    () => ({
      async decide(request, decision) {
        // The focus moves just when the answer got through. After a failure it stays by the
        // question, which can be answered again.
        if (await attempt(() => ipc.respondToRequest(id, request.id, decision))) {
          messageField.current?.focus();
        }
      },
      // A citation is opened as the file it points to; other links go out unchanged.
      open: (href) => attempt(() => ipc.openExternalLink(citedFile(href, workspaceRoot) ?? href)),
    }),
    [ipc, id, workspaceRoot, messageField, attempt],
  );
  return (
    <ChatActionsContext value={actions}>
      {messages.length > shownCount && (
        <ActionButton
          variant="ghost"
          label="Show earlier messages"
          onPress={() => setShownCount(shownCount + MESSAGE_PAGE)}
        />
      )}
      {messages.slice(-shownCount).map((message) => (
        <Message key={message.id} message={message} />
      ))}
      {state === "working" && <ProgressSpinner label={notice ?? "Working…"} />}
      {state === "error" && messages.at(-1)?.parts.at(-1)?.kind !== "error" && (
        <Trouble
          title="This task stopped with an error."
          description={error ?? "No cause was reported."}
        />
      )}
      {state === "error" && <Text type="helper">Send a message to go on with this task.</Text>}
    </ChatActionsContext>
  );
}

/** What can be done from within a message. */
interface ChatActions {
  decide: (request: PendingUiRequest, decision: UiDecision) => void;
  open: (href: string) => void;
}

/**
 * The default does nothing, so a message rendered outside a Chat still shows, with links and
 * buttons that have no effect.
 */
const ChatActionsContext = createContext<ChatActions>({ decide() {}, open() {} });

/**
 * Rendered again when it gets another message object, so a change to a message has to come as a
 * new object; one made in place would not show.
 */
const Message = memo(function Message({ message }: { message: ChatMessage }) {
  if (message.role !== "user") {
    const parts = message.parts.map((part, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a part is told by its place alone
      <Part key={index} part={part} />
    ));
    // A message made of nothing but thinking and tool calls renders no children, and the empty
    // variant then hides the article so that it leaves no gap in the column.
    return <article className="flex flex-col gap-2 empty:hidden">{parts}</article>;
  }
  // Shown as it was typed: people who write "2*3*4" mean no Markdown.
  return (
    <Box
      elementType="article"
      className="max-w-4/5 self-end wrap-anywhere whitespace-pre-wrap"
      padding="lg"
      borderRadius="lg"
      backgroundColor="background.secondary.subtle"
    >
      {textOfChatMessage(message)}
    </Box>
  );
});

function Part({ part }: { part: ChatPart }) {
  switch (part.kind) {
    case "text":
      return (
        <div className="markdown-prose">
          <Markdown remarkPlugins={[remarkGfm]} components={{ a: ChatLink }}>
            {part.text}
          </Markdown>
        </div>
      );
    // These parts are left out of the chat on purpose of the switch; while they come in, the
    // spinner of Chat is what shows that work goes on.
    case "thinking":
    case "tool-call":
      return null;
    case "permission":
      // A request without a resolved mark counts as open, so its buttons can be pressed.
      return <Question request={part.request} isAnswered={part.resolved ?? false} />;
    case "error":
      return <Trouble title={`Error: ${part.message}`} />;
    case "stopped":
      return <Text type="helper">Stopped</Text>;
  }
}

/** A link of an answer. One to a place in a document says which place that is. */
function ChatLink({ href = "", children }: { href?: string; children?: ReactNode }) {
  const { open } = useContext(ChatActionsContext);
  const onClick = (event: MouseEvent) => {
    // Keeps the window from leaving this page for the link's target. The href stays on the
    // element, and the opening is left to the main process.
    event.preventDefault();
    open(href);
  };
  return (
    <Box
      elementType="a"
      className="underline underline-offset-2"
      color="text.interactive.enabled"
      href={href}
      onClick={onClick}
    >
      {isWorkspaceCitationHref(href) ? placeOf(href) : children}
    </Box>
  );
}

function placeOf(href: string): string {
  const { document, page, lines } = parseWorkspaceCitation(href);
  if (!lines) return `${document.documentId}, page ${page}`;
  const { start, end } = lines;
  return `${document.documentId}, ${start === end ? `line ${start}` : `lines ${start}–${end}`}`;
}

/** The document that a citation names, as a link to the file. */
function citedFile(href: string, workspaceRoot: string): string | undefined {
  if (!isWorkspaceCitationHref(href)) return undefined;
  const path = `${workspaceRoot}/${parseWorkspaceCitation(href).document.documentId}`;
  // encodeURI leaves "?" and "#" as they are, and in a link they would end the path. "Annex
  // #2.docx" becomes "Annex%20%232.docx".
  return encodeURI(path).replace(/[?#]/g, encodeURIComponent);
}

function Question({ request, isAnswered }: { request: PendingUiRequest; isAnswered: boolean }) {
  const { method, title, message, options = [], placeholder } = request;
  const { decide } = useContext(ChatActionsContext);
  const [value, setValue] = useState("");
  // Builds one button for one possible decision. The label is also the React key, so labels within
  // a question need to differ.
  const answer = (label: string, decision: UiDecision, variant: ActionButtonVariant) => (
    <ActionButton
      key={label}
      variant={variant}
      label={label}
      isDisabled={isAnswered}
      onPress={() => decide(request, decision)}
    />
  );
  // The method decides what is offered: confirm gives Allow and Deny, input gives a field and
  // Submit, and options get a button each. Cancel is there for every request.
  return (
    <Box
      elementType="section"
      aria-label={title}
      className={`flex flex-col gap-3 border ${isAnswered ? "opacity-60" : ""}`}
      padding="xl"
      borderRadius="lg"
      borderColor="border.medium"
    >
      <Text>{title}</Text>
      {message && <Text type="body">{message}</Text>}
      {method === "input" && (
        <TextInput
          aria-label={title}
          placeholder={placeholder}
          value={value}
          isDisabled={isAnswered}
          onChange={setValue}
        />
      )}
      <div className="flex flex-wrap gap-2">
        {options.map((option) => answer(option, { kind: "value", value: option }, "secondary"))}
        {method === "confirm" && answer("Allow", { kind: "confirm", confirmed: true }, "primary")}
        {method === "confirm" && answer("Deny", { kind: "confirm", confirmed: false }, "error")}
        {method === "input" && answer("Submit", { kind: "value", value }, "primary")}
        {answer("Cancel", { kind: "cancel" }, "ghost")}
      </div>
    </Box>
  );
}

/** What the person has written and not sent yet, by the task's id; undefined stands for a new task. */
type Drafts = Map<string | undefined, string>;

interface ComposerProps {
  /** Undefined for the first message of a new task. */
  task: AgentDescriptor | undefined;
  drafts: Drafts;
  messageField: RefObject<HTMLTextAreaElement | null>;
  /** Answers whether the agent has the message. */
  onSend: (text: string) => Promise<boolean>;
  attempt: Attempt;
}

function Composer({ task, drafts, messageField, onSend, attempt }: ComposerProps) {
  const ipc = useIpc();
  // The draft is read on mount alone. Showing another task's draft therefore depends on the key
  // that Tasks gives this component.
  const [text, setText] = useState(drafts.get(task?.id) ?? "");
  const [isSending, setSending] = useState(false);
  // A task that waits for an answer counts as busy too: the button is then Stop, and a message can
  // be typed but not sent.
  const isBusy = task?.state === "working" || task?.state === "needs-input";
  const canSend = !isBusy && !isSending && text.trim() !== "";

  function write(draft: string) {
    // Written to both places: the state redraws the field, while the Map can be read after an
    // await, when the text captured by a running send is out of date.
    drafts.set(task?.id, draft);
    setText(draft);
  }

  async function send() {
    // The button is disabled in this case, but the Enter key calls this function directly. The
    // check also stops a second Enter from sending the same text twice.
    if (!canSend) return;
    setSending(true);
    // When sending fails, the draft is left as it is, ready for another try.
    if (await onSend(text)) {
      // What was typed meanwhile is the beginning of the next message.
      const draft = drafts.get(task?.id) ?? "";
      // If "Hello" was sent and the field now holds "Hello there", " there" remains. If the text
      // was edited so that it no longer begins with what was sent, all of it is kept.
      write(draft.startsWith(text) ? draft.slice(text.length) : draft);
    }
    setSending(false);
    messageField.current?.focus();
  }

  async function stop(id: string) {
    await attempt(() => ipc.abortAgent(id));
    messageField.current?.focus();
  }

  return (
    <form className={`${COLUMN} flex items-end gap-2`}>
      <TextInput
        className="flex-1"
        aria-label="Message"
        placeholder={
          task?.state === "needs-input"
            ? "Answer the question above first"
            : "Ask about your documents"
        }
        isMultiLine
        inputRef={messageField}
        autoFocus
        rows={3}
        value={text}
        onChange={write}
        onKeyDown={(event) => {
          // Shift and Enter make a new line, and other keys act as usual. The event is passed on
          // explicitly, so that handlers further up get it too.
          if (event.key !== "Enter" || event.shiftKey) return event.continuePropagation();
          // Keeps the line break out of the field, also when the message can't be sent at the
          // moment.
          event.preventDefault();
          void send();
        }}
      />
      {isBusy ? (
        <ActionButton size="md" variant="secondary" label="Stop" onPress={() => stop(task.id)} />
      ) : (
        <ActionButton
          size="md"
          label={isSending && !task ? "Starting…" : "Send"}
          isDisabled={!canSend}
          onPress={send}
        />
      )}
    </form>
  );
}
