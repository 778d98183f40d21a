/*
 * Drives the import of conversations from another assistant, from choosing a source to opening the
 * result. Showing a source opens the picker and loads its catalog; the picker's callbacks then
 * import a conversation or open an imported one. Both steps share one error, which each clears
 * when it begins, and a successful import closes the picker while a failed one leaves it open with
 * the message.
 */
import type { ExternalSessionSource } from "@kyr/desktop-protocol/records.ts";
import type { ExternalSessionCatalog } from "@kyr/desktop-protocol/results.ts";
import { useRef, useState } from "react";
import { errorMessage } from "../lib/error-message.ts";
import type { ExternalSessionPickerProps } from "./external-session-picker.tsx";
import type { SessionImportHost } from "./start-screen-props.ts";

/** The state behind the picker of other assistants' conversations. `picker` is absent while it is closed. */
export function useSessionImport(host: SessionImportHost) {
  const [pickerSource, setPickerSource] = useState<ExternalSessionSource>();
  const [catalog, setCatalog] = useState<ExternalSessionCatalog | null>(null);
  const [scanning, setScanning] = useState(false);
  const [importing, setImporting] = useState(false);
  const [importError, setImportError] = useState<string | null>(null);
  const latestScan = useRef(0);

  async function showSource(next: ExternalSessionSource): Promise<void> {
    if (!host.onListExternalSessions) return;
    // Numbers the scan, so that a slow answer for an earlier source can't replace the catalog of
    // the source chosen after it.
    const scan = ++latestScan.current;
    setPickerSource(next);
    setCatalog(null);
    setScanning(true);
    setImportError(null);
    // Settling instead of throwing lets the check below drop late failures as well as late
    // results.
    const [outcome] = await Promise.allSettled([host.onListExternalSessions(next)]);
    if (scan !== latestScan.current) return;
    if (outcome.status === "fulfilled") setCatalog(outcome.value);
    else setImportError(errorMessage(outcome.reason));
    setScanning(false);
  }

  function closePicker(): void {
    setPickerSource(undefined);
    setCatalog(null);
  }

  async function whileImporting(work: Promise<unknown> | undefined): Promise<void> {
    if (!work) return;
    setImporting(true);
    setImportError(null);
    // Both outcomes are handled here, so the await doesn't reject and the importing flag is
    // cleared after a failure too.
    await work.then(closePicker, (error) => setImportError(errorMessage(error)));
    setImporting(false);
  }

  const picker: ExternalSessionPickerProps | undefined = pickerSource && {
    source: pickerSource,
    catalog,
    importing,
    error: importError,
    onSelectSource: showSource,
    onImport: (...request) => whileImporting(host.onImportExternalSession?.(...request)),
    onOpenImported: (agentId) => whileImporting(host.onOpenImportedClaudeCodeSession?.(agentId)),
    onCancel: closePicker,
  };
  const importWired = Boolean(host.onListExternalSessions && host.onImportExternalSession);
  return { importWired, picker, scanning, importError, showSource };
}
