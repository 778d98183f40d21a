import { lazy, Suspense } from "react";
import type { SettingsProps } from "./settings.tsx";

const Settings = lazy(async () => ({ default: (await import("./settings.tsx")).Settings }));

/** The settings, whose code is loaded when they are first shown. */
export function LazySettings(props: SettingsProps) {
  return (
    <Suspense>
      <Settings {...props} />
    </Suspense>
  );
}
