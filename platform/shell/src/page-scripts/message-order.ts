/**
 * Delivers messages in the order in which they were announced, even if the content of some arrives
 * later. A message whose content fails to arrive is skipped.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function createMessageOrder<Content>(
  deliver: (content: Content) => void,
): (content: Content | Promise<Content>) => void {
  let last: Promise<void> | undefined;

  return (content) => {
    if (!last && !(content instanceof Promise)) return void deliver(content);
    const turn = Promise.allSettled([content, last]).then(([arrived]) => {
      if (last === turn) last = undefined;
      if (arrived.status === "fulfilled") deliver(arrived.value);
    });
    last = turn;
  };
}
