import { Tooltip } from "@kyr/core/tooltip/tooltip.tsx";
import { FolderIcon } from "@kyr/icons/icons-24.tsx";
import { baseName } from "../../lib/base-name.ts";
import { ToolbarButton } from "./toolbar-button.tsx";

/** The folder that a new job will work in. */
export interface ComposerWorkspace {
  /** Empty while no folder is chosen. */
  readonly workspaceRoot: string;
  /** The folder chooser is open. */
  readonly browsing: boolean;
  /** The caller is checking documents. */
  readonly busy: boolean;
  readonly onBrowse: () => void;
}

/** The tab on the composer's top edge that names the working folder and changes it. */
export function WorkspaceChooser({ workspaceRoot, browsing, busy, onBrowse }: ComposerWorkspace) {
  const name = workspaceRoot
    ? `Working in ${workspaceRoot}. Change folder`
    : "Choose the working folder (optional)";
  return (
    <div className="mx-3 flex max-w-[calc(100%-1.5rem)] self-start rounded-t-lg border border-b-0 bg-surface-medium p-0.5">
      <Tooltip text={workspaceRoot && `${workspaceRoot}. Click to choose a different folder.`}>
        <ToolbarButton spokenText={name} isDisabled={browsing || busy} onPress={onBrowse}>
          <FolderIcon size={16} className="shrink-0" />
          {workspaceRoot ? (
            <>
              <span className="font-normal">Working in</span>
              <span className="truncate text-foreground">{baseName(workspaceRoot)}</span>
            </>
          ) : (
            <>
              <span>{browsing ? "Choosing…" : "Choose the working folder"}</span>
              <span className="font-normal text-[11px]">optional</span>
            </>
          )}
        </ToolbarButton>
      </Tooltip>
    </div>
  );
}
