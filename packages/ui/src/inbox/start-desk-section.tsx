/*
 * Shows what a new job would work on, in a shape chosen from the screen's state: the landing
 * panel, the sample agreement, loose documents or a folder that can be browsed. `deskSection`
 * makes the first choices and is called as a plain function by both layouts, while `ChosenDesk`
 * decides between documents and folder. All state belongs to the `screen` object; selection,
 * filter and removal are sent back to it, and the next render shows the result.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { ReactNode } from "react";
import { Desk } from "../files/desk.tsx";
import { Sheet } from "../files/sheets.tsx";
import { baseName } from "../lib/base-name.ts";
import type { ThumbnailSource } from "../lib/desk-model.ts";
import { selectionProps } from "../lib/request-scope.ts";
import { formatCount } from "../lib/tavri-usage.ts";
import { LandingPanel } from "./landing-panel.tsx";
import type { StartScreen } from "./use-start-screen.ts";

/**
 * `thumbnail` travels beside `screen` because `deskSection` has already checked that it exists,
 * whereas on the screen's props it is optional.
 */
interface DeskPartProps {
  screen: StartScreen;
  thumbnail: ThumbnailSource;
}

/** What the new job will work on: the landing panel while that is nothing, else the sample or a desk. */
export function deskSection(screen: StartScreen): ReactNode {
  const thumbnail = screen.props.onThumbnail;
  // Without a source of thumbnails nothing is drawn, whatever the mode.
  if (!thumbnail) return null;
  const tint = `transition-colors ${screen.over ? "bg-brand-tint" : ""}`;
  if (screen.mode === "landing") {
    return (
      <section aria-label="Desk" className={`-mx-4 rounded-2xl p-4 ${tint}`}>
        <LandingPanel screen={screen} thumbnail={thumbnail} />
      </section>
    );
  }
  // The sample and loose documents get a border and a margin; a folder fills the area to its
  // edges.
  const frame = screen.folder === "" ? "m-4 rounded-lg border" : "";
  return (
    <section
      aria-label="Desk"
      className={`relative flex min-h-0 flex-1 flex-col overflow-y-auto p-4 ${frame} ${tint}`}
    >
      {screen.isSampleReady ? (
        <SampleDesk screen={screen} />
      ) : (
        <ChosenDesk screen={screen} thumbnail={thumbnail} />
      )}
    </section>
  );
}

function SampleDesk({ screen }: { screen: StartScreen }) {
  // Empties the desk and the request together, so the question about the sample doesn't stay
  // behind without its document. Edits made to that question go too.
  function clear(): void {
    screen.cancelSample();
    screen.changeMessage("");
    // This button disappears along with the sample, so the focus needs a new place. Waiting a
    // frame gives React time to draw the offer that the ref points to; if it isn't there, nothing
    // happens.
    requestAnimationFrame(() => screen.sampleOfferRef.current?.focus());
  }
  return (
    <>
      <div className="flex items-center justify-between gap-2">
        <h2 className="pl-1.5 font-semibold text-[13px]">On the desk</h2>
        <ActionButton
          variant="ghost"
          className="ui-compact ui-ghost"
          label="Clear the desk"
          onPress={clear}
        />
      </div>
      <div className="m-auto flex flex-col items-center py-6 text-center">
        <div aria-hidden className="w-36">
          <Sheet label="DOCX" />
        </div>
        <p className="mt-3 font-medium text-sm">Sample agreement.docx</p>
        <p className="text-muted-foreground text-xs">Word document</p>
      </div>
    </>
  );
}

function ChosenDesk({ screen, thumbnail }: DeskPartProps) {
  const { props, folder, directory, filter, folderDesk, documents, change } = screen;
  // What both kinds of desk have in common. Files can be opened only if the host can preview them
  // or open them elsewhere. Selection changes are passed as functions of the latest scope, so two
  // quick ones build on each other instead of on the scope of this render.
  const shared = {
    thumbnail,
    onOpenFile: props.preview || props.onOpenDocument ? screen.openDeskFile : undefined,
    ...selectionProps(screen.scope, (update) => change(({ scope }) => ({ scope: update(scope) }))),
  };
  // An empty `folder` means that the desk holds loose documents.
  if (folder === "") {
    // Loose documents have no root to be relative to, so `path` and `absolutePath` are the same.
    // Two files named alike in different folders share a label but stay distinct by path.
    const files = documents.map((path) => ({ name: baseName(path), path, absolutePath: path }));
    return (
      <>
        <DocumentsHeader screen={screen} />
        <Desk
          {...shared}
          groups={[{ name: "", files }]}
          onRemoveFile={({ absolutePath }) => screen.removeDocument(absolutePath)}
        />
      </>
    );
  }
  // The navigation is given even while `folderDesk` is unset: the desk is then empty, but the
  // person can still see the folder and clear it.
  return (
    <Desk
      {...shared}
      groups={folderDesk?.groups ?? []}
      truncated={folderDesk?.truncated}
      navigation={{
        root: folder,
        directory,
        filter,
        summary: folderDesk?.summary,
        disabled: screen.busy,
        onDirectoryChange: screen.changeDirectory,
        // The filter is stored as a plain change, whereas a move to another directory goes through
        // the screen's own function.
        onFilterChange: (next) => change({ filter: next }),
        onClear: screen.clearDesk,
      }}
    />
  );
}

/**
 * "Add documents" is missing when the host has no chooser, and disabled while earlier documents
 * are being checked. Clearing remains possible during a check.
 */
function DocumentsHeader({ screen }: { screen: StartScreen }) {
  const { documents, chooseDocument } = screen;
  return (
    <div className="flex flex-wrap items-center justify-end gap-x-1">
      <p className="mr-auto pl-1.5 text-[13px] text-muted-foreground">
        <strong className="font-semibold text-foreground">On the desk</strong> ·{" "}
        {formatCount(documents.length)} {documents.length === 1 ? "document" : "documents"}
      </p>
      <div className="flex gap-1">
        {chooseDocument && (
          <ActionButton
            variant="ghost"
            className="ui-compact ui-ghost"
            label="Add documents"
            isDisabled={screen.checking}
            onPress={chooseDocument}
          />
        )}
        <ActionButton
          variant="ghost"
          className="ui-compact ui-ghost"
          label="Clear the desk"
          onPress={screen.clearDesk}
        />
      </div>
    </div>
  );
}
