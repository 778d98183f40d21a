import { unframeDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";
import { textOfChatMessage } from "@kyr/agent-protocol/projection.ts";
import type { AgentManager } from "@kyr/agent-runtime/tasks/agent-manager.ts";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { answerField, editField, subjectOf } from "@kyr/desktop-protocol/typed-words.ts";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";
import type { WordKeeper } from "../workspaces/word-keeper.ts";
import type { WiringContext } from "./wiring-context.ts";

/** What the methods that take typed words to an agent need. */
export interface WordServices {
  agentManager: AgentManager;
  wordKeeper: WordKeeper;
}

type WordMethods = Pick<
  DesktopApi,
  "readWords" | "changeWords" | "sendPrompt" | "rewindToMessage" | "respondToRequest"
>;

/** A page that takes a message back sends it again at once, or it has ended. */
const RESEND_PATIENCE_MS = 10_000;

/**
 * The desktop methods that keep what a person types for an agent, and take it there. Words whose
 * field goes before they are sent, such as the answer to a question that the agent no longer waits
 * for, come into the job's composer.
 */
export function createWordMethods(
  { agentManager, wordKeeper }: WordServices,
  { onceResumed, afterResume, workspaceRootByAgent }: WiringContext,
): WordMethods {
  /** The fields that are being sent, by job. Their subject may go before that is confirmed. */
  const fieldsUnderWay = new Set<string>();
  /** By job and words: settles when a message that was taken back is sent again. */
  const resends = new Map<string, PromiseWithResolvers<void>>();

  /** Sends what stands in a field, and empties it once the agent has that. */
  async function sendField<Result>(
    agentId: string,
    field: string,
    send: () => Promise<Result>,
    sent?: string,
  ): Promise<Result> {
    const place = `${agentId} ${field}`;
    fieldsUnderWay.add(place);
    try {
      const result = await send();
      await wordKeeper.clear(agentId, field, sent);
      return result;
    } finally {
      fieldsUnderWay.delete(place);
      await rescueWords(agentId).catch(logFailure);
    }
  }

  /** Moves words whose message or question is no longer in the chat into the composer. */
  async function rescueWords(agentId: string): Promise<void> {
    const words = Object.entries(await wordKeeper.read(agentId));
    const fields = words.filter(([field, { text }]) => text !== "" && subjectOf(field));
    if (fields.length === 0) return;
    const messages = await agentManager.getChat(agentId);
    for (const [field] of fields) {
      if (fieldsUnderWay.has(`${agentId} ${field}`) || isStanding(messages, field)) continue;
      await wordKeeper.moveToMessage(agentId, field);
    }
  }

  const rescue = (agentId: string) => void rescueWords(agentId).catch(logFailure);
  agentManager.onChatSeeded((agentId, messages) => {
    const hasArrived = (text: string, sentAt: number) =>
      messages.some(
        (message) =>
          message.role === "user" &&
          message.createdAt >= sentAt &&
          textOfChatMessage(message) === text,
      );
    wordKeeper.dropArrived(agentId, hasArrived).catch(logFailure);
    rescue(agentId);
  });
  agentManager.onChatRewound(rescue);
  agentManager.onAgentUpdated(({ id, status, state }) => {
    if (status === "running" && state !== "working") rescue(id);
  });

  return {
    readWords: (owner) => wordKeeper.read(owner),
    changeWords: (change) => wordKeeper.change(change),

    sendPrompt(agentId, prompt) {
      const { text } = unframeDeskSelection(prompt);
      return wordKeeper.whileSending(agentId, text, async () => {
        resends.get(`${agentId} ${text.trim()}`)?.resolve();
        await afterResume(agentId);
        const root = workspaceRootByAgent.get(agentId);
        if (root !== undefined) await assertAnswers(root);
        await agentManager.sendPrompt(agentId, prompt);
      });
    },

    rewindToMessage: onceResumed(async (agentId, messageId) => {
      const field = editField(messageId);
      const message = (await agentManager.getChat(agentId)).find(({ id }) => id === messageId);
      const { [field]: edited } = await wordKeeper.read(agentId).catch(() => ({ [field]: null }));
      const words = (edited?.text || (message ? textOfChatMessage(message) : "")).trim();
      const place = `${agentId} ${words}`;
      const resend = Promise.withResolvers<void>();
      resends.set(place, resend);
      await new Promise<void>((resolve) => {
        const keep = () => {
          // Soon the chat has the words no longer, and the app may end at any moment.
          wordKeeper.flush();
          resolve();
          return resend.promise;
        };
        const forget = () => resends.get(place) === resend && resends.delete(place);
        wordKeeper.whileSending(agentId, words, keep).then(forget, forget);
      });
      try {
        const rewind = () => agentManager.rewindToMessage(agentId, messageId);
        const taken = await sendField(agentId, field, rewind, edited?.text ?? "");
        setTimeout(resend.reject, RESEND_PATIENCE_MS).unref();
        return taken;
      } catch (error) {
        // The message still stands in the chat.
        resend.resolve();
        throw error;
      }
    }),

    respondToRequest: onceResumed((agentId, requestId, decision) => {
      const sent = decision.kind === "value" ? decision.value : undefined;
      const answer = () => agentManager.respondToRequest(agentId, requestId, decision);
      return sendField(agentId, answerField(requestId), answer, sent);
    }),
  };
}

/** Whether the chat still has what the words in a field are for. */
function isStanding(messages: readonly ChatMessage[], field: string): boolean {
  const subject = subjectOf(field);
  if (!subject) return true;
  if ("messageId" in subject) return messages.some(({ id }) => id === subject.messageId);
  return messages.some(({ parts }) =>
    parts.some(
      (part) =>
        part.kind === "permission" && part.request.id === subject.requestId && !part.resolved,
    ),
  );
}

function logFailure(error: unknown): void {
  console.error("[words] what was typed can't be moved to the composer:", error);
}
