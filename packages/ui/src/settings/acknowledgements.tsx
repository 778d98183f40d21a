import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import {
  ACKNOWLEDGEMENTS_FILE,
  AcknowledgementsSchema,
  ChromiumCreditsSchema,
  type ChromiumCredits as Credits,
} from "@kyr/desktop-protocol/acknowledgements.ts";
import { ChevronRightIcon } from "@kyr/icons/icons-24.tsx";
import { type ReactNode, useState } from "react";
import { ErrorAlert } from "../components/error-alert.tsx";
import { KEYBOARD_SCROLLABLE } from "../lib/keyboard-scrollable.ts";
import { useLoaded } from "../lib/use-loaded.ts";
import { LoadingLine } from "./loading-line.tsx";
import { BOX, HINT, SectionHeading } from "./section-heading.tsx";

/** The pane that lists the software the app is built with, from the files that the build gathers. */
export function Acknowledgements({ onBack }: { onBack(): void }) {
  const file = useLoaded(async () =>
    AcknowledgementsSchema.parse(JSON.parse(await fetchText(ACKNOWLEDGEMENTS_FILE))),
  );
  return (
    <>
      <ActionButton
        autoFocus
        variant="ghost"
        label="← About"
        className="ui-ghost -mt-2 -mb-3 -ml-2 self-start"
        onPress={() => onBack()}
      />
      <SectionHeading title="Acknowledgements">
        Tessary is built with the open-source software below. Each is listed with its version and
        licence; open one to read its notice.
      </SectionHeading>
      {file.kind === "loading" && (
        <LoadingLine name="Loading the acknowledgements">Reading…</LoadingLine>
      )}
      {file.kind === "error" && (
        <ErrorAlert title="Couldn't load the acknowledgements" message={file.message} />
      )}
      {file.kind === "loaded" && (
        <ul className={BOX}>
          {file.value.notices.map(({ name, version, license, text }) => (
            <Disclosure key={`${name}@${version}`} title={name} note={`${version} · ${license}`}>
              <Notice text={text} />
            </Disclosure>
          ))}
          <Disclosure
            isLazy
            title="Chromium"
            note="— the browser engine inside the desktop shell, with the components it takes from other projects"
          >
            <ChromiumCredits file={file.value.chromium} />
          </Disclosure>
        </ul>
      )}
    </>
  );
}

/** Fetches the credits, which are many megabytes, when it mounts. */
function ChromiumCredits({ file }: { file: string }) {
  const credits = useLoaded(async () =>
    ChromiumCreditsSchema.parse(JSON.parse(await fetchText(file))),
  );
  if (credits.kind === "loading") {
    return <LoadingLine name="Loading the Chromium credits">Loading…</LoadingLine>;
  }
  if (credits.kind === "error") {
    return <ErrorAlert title="Couldn't load the Chromium credits" message={credits.message} />;
  }
  return (
    <div className="flex flex-col gap-2 pl-6">
      <p className={`wrap-anywhere ${HINT}`}>{credits.value.source}</p>
      <ul className="-mx-3">
        {credits.value.components.map((component, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: names repeat, and the list never changes
          <ChromiumComponent key={index} component={component} />
        ))}
      </ul>
    </div>
  );
}

function ChromiumComponent({ component }: { component: Credits["components"][number] }) {
  return (
    <Disclosure isLazy title={component.name}>
      {component.homepage && <p className={`break-all ${HINT}`}>{component.homepage}</p>}
      <Notice text={component.text} />
    </Disclosure>
  );
}

interface DisclosureProps {
  title: string;
  /** Muted text after the title. */
  note?: string;
  /** The body mounts when the disclosure is first opened, and stays mounted. */
  isLazy?: boolean;
  children: ReactNode;
}

function Disclosure({ title, note, isLazy = false, children }: DisclosureProps) {
  const [hasBody, setHasBody] = useState(!isLazy);
  return (
    <li>
      <details onToggle={(event) => event.currentTarget.open && setHasBody(true)}>
        <summary className="flex cursor-pointer gap-2 rounded-md px-3 py-2.5 -outline-offset-2 hover:bg-muted/50">
          <ChevronRightIcon
            size={16}
            aria-hidden
            className="mt-0.5 shrink-0 text-muted-foreground transition-transform [[open]>summary>&]:rotate-90"
          />
          <span className="wrap-anywhere min-w-0">
            {title} {note && <span className={HINT}>{note}</span>}
          </span>
        </summary>
        {hasBody && <div className="flex flex-col gap-2 px-3 pt-1 pb-3">{children}</div>}
      </details>
    </li>
  );
}

function Notice({ text }: { text: string }) {
  return (
    <pre
      {...KEYBOARD_SCROLLABLE}
      className="wrap-anywhere max-h-96 overflow-y-auto whitespace-pre-wrap rounded-md bg-muted p-3 font-mono text-xs leading-relaxed"
    >
      {text}
    </pre>
  );
}

/** The text of a file that lies beside the page. */
async function fetchText(file: string): Promise<string> {
  const response = await fetch(`./${file}`);
  if (response.ok) return response.text();
  throw new Error(
    `The acknowledgements are missing from this build (${file}: HTTP ${response.status}).`,
  );
}
