/*
 * Shows a job's first message as a bubble in the chat, with a working mark below it, for as long
 * as there is no real transcript. It holds no state and derives everything from the message it is
 * given.
 */
import { unframeDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";
import { MessageSelection } from "../chat/messages/message-selection.tsx";
import { WorkingMark } from "../components/brand-mark.tsx";
import { ScrollArea } from "../components/scroll-area.tsx";

/** The placeholder for a new job's transcript while the job is being created. */
export function StartingJob({ firstMessage }: { firstMessage: string }) {
  // The message carries the selected paths in a frame, which must be taken out or it would show as
  // text in the bubble.
  const { text, selection } = unframeDeskSelection(firstMessage);
  return (
    <ScrollArea className="min-h-0 flex-1">
      <div className="mx-auto flex max-w-[46rem] flex-col gap-5 p-4">
        <div className="flex flex-col items-end gap-2">
          <MessageSelection paths={selection} />
          <p className="wrap-anywhere max-w-[85%] whitespace-pre-wrap rounded-xl rounded-br-xs bg-brand-tint px-3.5 py-2 text-sm leading-normal">
            {text}
          </p>
        </div>
        <div role="status" className="text-brand">
          <WorkingMark className="size-7" />
          <span className="sr-only">Starting the task…</span>
        </div>
      </div>
    </ScrollArea>
  );
}
