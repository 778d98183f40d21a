import { useLayoutEffect, useRef, useState } from "react";

type AnyFunction = (...args: readonly unknown[]) => unknown;

/**
 * Returns the same props object until a value changes, so that a context holding it doesn't render
 * its consumers needlessly. Functions are replaced by stable wrappers that call the latest ones.
 */
export function useStableProps<Props extends object>(props: Props): Props {
  const latest = useRef(props);
  useLayoutEffect(() => {
    latest.current = props;
  });
  const [callers] = useState(() => new Map<string, AnyFunction>());
  const next = Object.fromEntries(
    Object.entries(props).map(([name, value]) => {
      if (typeof value !== "function") return [name, value];
      if (!callers.has(name)) {
        callers.set(name, (...args) =>
          (latest.current as Record<string, AnyFunction | undefined>)[name]?.(...args),
        );
      }
      return [name, callers.get(name)];
    }),
  ) as Props;
  const [stable, setStable] = useState(next);
  if (isSame(stable, next)) return stable;
  setStable(next);
  return next;
}

function isSame(one: object, other: object): boolean {
  const [entries, others] = [Object.entries(one), new Map(Object.entries(other))];
  return (
    entries.length === others.size &&
    entries.every(([name, value]) => others.has(name) && Object.is(others.get(name), value))
  );
}
