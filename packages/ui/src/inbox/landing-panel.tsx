/*
 * Draws the landing view of the start screen: a dashed box with the open actions, the sample offer
 * and the recent folders. It holds no state; flags and actions come from the screen object, and
 * its busy flag disables the buttons. Parts appear only when they can work: the file button needs
 * chooseDocument, the sample needs onPrepareSample, and the recent desks need onDeskListing and at
 * least one folder. The box handles no drops itself and merely changes its border with the
 * screen's flag.
 */
import { OpenAction } from "../files/open-action.tsx";
import { RecentDesk } from "../files/recent-desk.tsx";
import type { ThumbnailSource } from "../lib/desk-model.ts";
import type { StartScreen } from "./use-start-screen.ts";

const PAGE =
  "M14 3H6.5A1.5 1.5 0 0 0 5 4.5v15A1.5 1.5 0 0 0 6.5 21h11a1.5 1.5 0 0 0 1.5-1.5V8zM14 3v5h5M8.5 13h7M8.5 16.5h5";
const FOLDER =
  "M3 6.5A1.5 1.5 0 0 1 4.5 5H9l2 2.5h8.5A1.5 1.5 0 0 1 21 9v8.5a1.5 1.5 0 0 1-1.5 1.5h-15A1.5 1.5 0 0 1 3 17.5z";

/**
 * Indexed by the sample's state, so every state needs an entry. "idle" and "ready" share their
 * words, and a failure turns the same button into a retry.
 */
const SAMPLE_OFFER = {
  idle: "Try it with a sample agreement",
  ready: "Try it with a sample agreement",
  loading: "Opening sample…",
  failed: "Retry sample agreement",
};

interface LandingPanelProps {
  screen: StartScreen;
  /**
   * Not used here, only handed on to each recent desk.
   */
  thumbnail: ThumbnailSource;
}

/** The first thing that people see: drop or open documents, try the sample, or return to a folder. */
export function LandingPanel({ screen, thumbnail }: LandingPanelProps) {
  const { props, busy, chooseDocument } = screen;
  // The default lets the length check below work when the host passes no recent folders.
  const { onDeskListing, recentFolders = [] } = props;
  // The colour alone changes, not the width, so the box keeps its size when the flag flips.
  const border = screen.over ? "border-primary" : "border-border-strong";
  return (
    <>
      <div
        className={`flex flex-col items-center rounded-xl border-[1.5px] border-dashed bg-surface-medium px-8 py-[clamp(1.5rem,6vh,3.5rem)] text-center transition-colors ${border}`}
      >
        <h1 className="text-balance font-display text-[1.75rem] leading-tight">
          Ask a question about your documents
        </h1>
        <p className="mt-2 max-w-sm text-balance text-muted-foreground text-sm">
          You can also compare versions, extract key details, and edit Word files with tracked
          changes.
        </p>
        <p className="mt-[clamp(1rem,4vh,2rem)] font-medium text-sm">Drop files here</p>
        <div className="mt-3 flex flex-wrap justify-center gap-2">
          {chooseDocument && (
            <OpenAction label="Open a file" glyph={PAGE} disabled={busy} onClick={chooseDocument} />
          )}
          <OpenAction
            label="Open a folder"
            glyph={FOLDER}
            disabled={busy}
            onClick={screen.browse}
          />
        </div>
      </div>
      {props.onPrepareSample && <SampleOffer screen={screen} />}
      {onDeskListing && recentFolders.length > 0 && (
        <>
          <h2 className="mt-[clamp(1rem,4vh,2.5rem)] font-semibold text-[13px]">Recent desks</h2>
          <div className="mt-1 flex flex-wrap items-start gap-2">
            {recentFolders.map((recent) => (
              <RecentDesk
                key={recent.path}
                recent={recent}
                listing={onDeskListing}
                thumbnail={thumbnail}
                disabled={busy}
                onOpen={() => screen.openFolder(recent.path)}
              />
            ))}
          </div>
        </>
      )}
    </>
  );
}

/**
 * Keeps one button element through all states and changes only its text, so the focus survives
 * from the offer through loading to the retry. The alert is added when the state becomes "failed".
 * While loading, aria-disabled tells assistive technology that the button is inactive but does not
 * itself block a press. The ref lets the screen reach the button from outside, for instance to
 * focus it after the desk is cleared.
 */
function SampleOffer({ screen }: { screen: StartScreen }) {
  const { sampleState } = screen;
  return (
    <div className="mt-4 flex flex-col items-center gap-1 text-sm">
      {sampleState === "failed" && (
        <p role="alert" className="text-support-error-strong">
          Could not open the sample agreement.
        </p>
      )}
      <button
        ref={screen.sampleOfferRef}
        type="button"
        disabled={screen.busy}
        // A disabled button would lose the focus while the sample loads.
        aria-disabled={sampleState === "loading" || undefined}
        onClick={screen.stageSample}
        className="cursor-pointer rounded-sm px-1.5 py-0.5 text-text-secondary underline decoration-border-strong underline-offset-4 outline-ring transition-colors hover:text-foreground hover:decoration-current focus-visible:outline-2 disabled:pointer-events-none disabled:opacity-50 aria-disabled:cursor-default"
      >
        {SAMPLE_OFFER[sampleState]}
      </button>
    </div>
  );
}
