import { useIpc } from "@kyr/agent-ui/ipc-context.tsx";
import { presentIpcError } from "@kyr/desktop-protocol/present-ipc-error.ts";
import type { AppInfo } from "@kyr/desktop-protocol/results.ts";
import { useEffect, useState } from "react";

const LABELS: Readonly<Partial<Record<keyof AppInfo, string>>> = {
  osVersion: "System",
  arch: "Processor",
  shellVersion: "Shell",
  chromiumVersion: "Browser engine",
  runtimeVersion: "Script runtime",
  harnessHome: "Data of tasks",
};

/** What the app is made of, as the main process tells it. */
export function AppInfoPage() {
  const ipc = useIpc();
  const [info, setInfo] = useState<AppInfo>();
  const [failure, setFailure] = useState("");

  useEffect(() => {
    ipc.getAppInfo().then(setInfo, (error) => setFailure(presentIpcError(error).headline));
  }, [ipc]);

  if (failure) return <main role="alert">{failure}</main>;
  if (!info) return null;
  return (
    <main>
      <h1>{info.name}</h1>
      <p>
        Version {info.version}
        {info.packaged ? "" : ", from a working copy"}
      </p>
      <dl>
        {Object.entries(LABELS).map(([key, label]) => (
          <div key={key}>
            <dt>{label}</dt>
            <dd>{info[key as keyof AppInfo]}</dd>
          </div>
        ))}
      </dl>
    </main>
  );
}
