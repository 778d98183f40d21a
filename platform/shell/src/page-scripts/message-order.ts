/**
 * Hands over messages in the order in which they came, although the content of some arrives later
 * than that of others. A message whose content fails to arrive is left out.
 *
 * Pages get the source text of this function, so it may use nothing from outside of itself.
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
