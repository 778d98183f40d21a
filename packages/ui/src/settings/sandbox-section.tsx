/*
 * Explains the sandbox and, on a Mac, adds a switch for the certificate service. The switch shows
 * the stored value and saves a change over IPC through `useSetting`, with failures at the end of
 * its box.
 */
import { useIpc } from "../ipc-context.tsx";
import { useSetting } from "../lib/use-setting.ts";
import { BoxError } from "./box-error.tsx";
import { BOX, SectionHeading } from "./section-heading.tsx";
import { SwitchRow } from "./switch-row.tsx";

/** The pane about the agent's sandbox. Only macOS has an exception that the person can allow. */
export function SandboxSection() {
  // The test looks at the start of the platform and ignores case: "MacIntel" matches, "Linux
  // x86_64" doesn't.
  return (
    <>
      <SectionHeading title="Sandbox">
        Sandboxed tasks run no commands. Tasks with full access run them without any limits.
      </SectionHeading>
      {/^mac/i.test(navigator.platform) && <CertificateService />}
    </>
  );
}

/**
 * A component of its own, so that its hooks run only where the switch is shown. Elsewhere the
 * preferences are never requested.
 */
function CertificateService() {
  const ipc = useIpc();
  const preferences = useSetting(() => ipc.getSandboxPreferences());
  return (
    <div className={BOX}>
      <SwitchRow
        label="Allow the macOS certificate service"
        description={
          <>
            Lets tools such as <code>gh</code> verify secure connections, and lets them trust
            certificates your organization installed. The certificate service can contact the
            network outside the sandbox's list of allowed sites. Applies to tasks started or
            reopened after the change.
          </>
        }
        descriptionId="sandbox-certificate-service"
        value={preferences.value?.certificateService}
        pending={preferences.pending}
        onChange={(certificateService) =>
          preferences.change(() => ipc.setSandboxPreferences({ certificateService }))
        }
      />
      <BoxError message={preferences.error} />
    </div>
  );
}
