/*
 * Shows the privacy pane: a notice with a link to the policy, then a box with a switch for each
 * kind of sharing. The stored preferences arrive over IPC through `useSetting`, and a flipped
 * switch sends a patch that holds just its own field. Switches and link share one error slot, so a
 * failure of either shows at the end of the box.
 */
import { TEXT_LINK } from "../components/text-button.tsx";
import { useIpc } from "../ipc-context.tsx";
import { useSetting } from "../lib/use-setting.ts";
import { PRIVACY_POLICY_URL } from "../lib/website.ts";
import { useOpenLink } from "../use-open-link.ts";
import { BoxError } from "./box-error.tsx";
import { PRIVACY_DATA, PRIVACY_USE } from "./privacy-copy.ts";
import { BOX, HINT, SectionHeading, Subsection } from "./section-heading.tsx";
import { SwitchRow } from "./switch-row.tsx";

/**
 * `field` is both the key into `PRIVACY_DATA` and the name in the patch that is saved. Because of
 * `as const` these stay literal types, so a field without a description fails the type check.
 */
const SWITCHES = [
  { field: "shareChats", label: "Share chats", descriptionId: "privacy-share-chats" },
  {
    field: "sendErrorReports",
    label: "Send error reports",
    descriptionId: "privacy-error-reports",
  },
] as const;

/** The pane that says what is shared, and lets the person choose. */
export function PrivacySection() {
  const ipc = useIpc();
  const preferences = useSetting(() => ipc.getPrivacyPreferences());
  // The link has no error text of its own. Its failure goes into the error of the preferences,
  // which `BoxError` shows.
  const openLink = useOpenLink(preferences.setError);
  return (
    <>
      <SectionHeading title="Privacy">
        Tessary shares some data with Veltrane to help improve the product. You choose what it
        shares.
      </SectionHeading>
      <PrivacyNotice onOpenLink={openLink} />
      <Subsection title="Preferences">
        <div className={BOX}>
          {SWITCHES.map(({ field, ...row }) => (
            <SwitchRow
              key={field}
              {...row}
              description={PRIVACY_DATA[field]}
              value={preferences.value?.[field]}
              pending={preferences.pending}
              onChange={(on) =>
                preferences.change(() => ipc.setPrivacyPreferences({ [field]: on }))
              }
            />
          ))}
          <BoxError message={preferences.error} />
        </div>
      </Subsection>
    </>
  );
}

function PrivacyNotice({ onOpenLink }: { onOpenLink(url: string): void }) {
  return (
    <section aria-label="Privacy notice">
      <Subsection title="How we use your data">
        <ul className={`flex list-disc flex-col gap-1.5 pl-5 ${HINT}`}>
          {PRIVACY_USE.map((point) => (
            <li key={point}>{point}</li>
          ))}
        </ul>
        <a
          href={PRIVACY_POLICY_URL}
          className={`self-start text-[13px] ${TEXT_LINK}`}
          onClick={(event) => {
            // Stops the webview from following `href` itself, so that the address goes through
            // `onOpenLink`.
            event.preventDefault();
            onOpenLink(PRIVACY_POLICY_URL);
          }}
        >
          Read the privacy policy
        </a>
      </Subsection>
    </section>
  );
}
