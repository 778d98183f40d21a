import { useEffect, useEffectEvent } from "react";

/**
 * Reports true when the flag is set, and false when it is cleared or the component unmounts while
 * it is set.
 */
export function useReportedFlag(flag: boolean, onChange: (flag: boolean) => void): void {
  const report = useEffectEvent(onChange);
  useEffect(() => {
    if (!flag) return;
    report(true);
    return () => report(false);
  }, [flag]);
}
