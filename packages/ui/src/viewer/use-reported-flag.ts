import { useEffect, useEffectEvent } from "react";

/** Reports true when the flag rises, and false when it falls or the component is removed under it. */
export function useReportedFlag(flag: boolean, onChange: (flag: boolean) => void): void {
  const report = useEffectEvent(onChange);
  useEffect(() => {
    if (!flag) return;
    report(true);
    return () => report(false);
  }, [flag]);
}
