import { vi } from "vitest";
import { page } from "vitest/browser";
import { renderScreen } from "../../testing/render-screen.tsx";
import { ChatWindow, type ChatWindowProps } from "../chat-window.tsx";

/** Renders a chat window in a pane of fixed size. `update` changes some of its props. */
export async function renderChat(given: Partial<ChatWindowProps> = {}) {
  await page.viewport(800, 700);
  const spies = { onSend: vi.fn(), onDecision: vi.fn(), onCitationClick: vi.fn() };
  let props: ChatWindowProps = { jobId: "job", messages: [], ...spies, ...given };
  const pane = () => (
    <div style={{ width: 640, height: 640 }}>
      <ChatWindow {...props} />
    </div>
  );
  const screen = await renderScreen(pane());
  return {
    ...spies,
    field: page.getByRole("textbox", { name: "Message", exact: true }),
    /** Each job has its own. */
    get scrollArea() {
      return page.getByTestId("chat-scroll").element();
    },
    update(changes: Partial<ChatWindowProps>) {
      props = { ...props, ...changes };
      return screen.rerender(pane());
    },
  };
}

/** The button with exactly this name, or with one that matches. */
export function button(name: string | RegExp) {
  return page.getByRole("button", { name, exact: true });
}
