/**
 * Delivers messages in the order in which they were announced, even if the content of some arrives
 * later. A message whose content fails to arrive is skipped. Tells of each whether it was delivered.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function createMessageOrder<Content>(
  deliver: (content: Content) => void,
): (content: Content | Promise<Content>) => boolean | Promise<boolean> {
  let last: Promise<boolean> | undefined;

  return (content) => {
    if (!last && !(content instanceof Promise)) {
      deliver(content);
      return true;
    }
    const turn = Promise.allSettled([content, last]).then(([arrived]) => {
      if (last === turn) last = undefined;
      if (arrived.status === "rejected") return false;
      deliver(arrived.value);
      return true;
    });
    last = turn;
    return turn;
  };
}
