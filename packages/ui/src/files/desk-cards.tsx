/*
 * Draws the cards that documents and subfolders take on the desk. Page and FolderStack share one
 * build: CardFrame reports hovering, CardControl wraps the sheet and name, and the menu, preview
 * button and tick are laid over them as siblings. Nothing about the selection is kept here: it
 * arrives as props, and lookOf turns it into the look of a sheet. SingleDocument stands apart,
 * with no selection, hover report or menu, because it is shown in place of the desk.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { DeskFile, DeskFolder, DeskGroup } from "@kyr/desktop-protocol/results.ts";
import { CloseIcon } from "@kyr/icons/icons-24.tsx";
import { type ReactNode, type Ref, useRef } from "react";
import type { ConversationCitation } from "../chat/markdown/conversation-citations.ts";
import { type DeskFileState, extensionOf, type ThumbnailSource } from "../lib/desk-model.ts";
import {
  CardControl,
  CHIP,
  CITED_TONE,
  cardActions,
  DeskMenu,
  PreviewButton,
  ReadingChip,
  type SelectableCardProps,
  Tick,
  UnavailableChip,
  useDeskMenu,
} from "./card-parts.tsx";
import { CITED_LABEL, CitationList, CitedBadge } from "./cited-badge.tsx";
import { countText } from "./count-text.ts";
import { Sheet, SheetFan, type SheetLook } from "./sheets.tsx";
import { useThumbnail, useThumbnails } from "./use-thumbnails.ts";

const REMOVE_LABEL = "Remove from desk";
const CARD_NAME = "wrap-anywhere font-medium text-xs leading-4";

/**
 * An omitted callback also removes its control: without onOpen there is no preview button, and
 * without onRemove neither the corner button nor the menu entry.
 */
interface FileCardProps {
  file: DeskFile;
  thumbnail: ThumbnailSource;
  state: DeskFileState;
  onOpen?: () => void;
  onRemove?: () => void;
  onCitationOpen?: (citation: ConversationCitation) => void;
}

interface PageProps extends FileCardProps, SelectableCardProps {
  citationsOf?: (file: DeskFile) => readonly ConversationCitation[];
}

/** One file on the desk, as a sheet with its name. */
export function Page(props: PageProps) {
  const { file, state, selected, onOpen, onRemove } = props;
  const ref = useRef<HTMLDivElement>(null);
  // The same ref goes to the frame and to this hook, so the hook can observe the card's element.
  // Without it on the frame there would be nothing to tell whether the card is in view.
  const image = useThumbnail(file, props.thumbnail, ref);
  const menu = useDeskMenu();
  const actions = cardActions("Open", props);
  // Removal is appended after the shared actions, so it stays last in the menu, as in Open,
  // Select, Remove from desk.
  if (onRemove) actions.push({ label: REMOVE_LABEL, run: onRemove });
  return (
    <CardFrame ref={ref} onHover={props.onHover} data-page-card>
      <CardControl card={props} name={file.name} menu={menu}>
        <Sheet image={image} label={extensionOf(file.name)} look={lookOf(props, state.isNew)}>
          {state.reading && <ReadingChip className="absolute top-3.5 right-1.5" />}
        </Sheet>
        <span title={file.path} className={`${CARD_NAME} mt-2 line-clamp-3 min-h-8 pr-5`}>
          <FileName name={file.name} />
        </span>
      </CardControl>
      <DeskMenu
        {...{ actions, menu }}
        name={file.name}
        shown={selected}
        className="-right-1 bottom-3"
      />
      {onOpen && (
        <PreviewButton
          label={`Preview ${file.name}`}
          onOpen={onOpen}
          className="right-1.5 bottom-11.5"
        />
      )}
      <PageChips {...props} />
      {props.onSelect && <Tick selected={selected} shown={props.selecting} />}
      {onRemove && (
        <button
          type="button"
          aria-label={`Remove ${file.name}`}
          onClick={onRemove}
          className="absolute -top-2.5 -right-2.5 flex size-6 cursor-pointer items-center justify-center rounded-full border bg-popover text-muted-foreground opacity-0 shadow-sm outline-ring transition-opacity hover:text-foreground focus-visible:opacity-100 focus-visible:outline-2 group-hover/card:opacity-100"
        >
          <CloseIcon size={14} aria-hidden />
        </button>
      )}
    </CardFrame>
  );
}

/** A name that is too long for its line breaks before its extension, not inside it. */
function FileName({ name }: { name: string }) {
  // The last dot counts, so "a.tar.gz" may break before ".gz" only. "Memorandum.docx" has its dot
  // at index 10 and becomes "Memorandum", a break opportunity and ".docx".
  const dot = name.lastIndexOf(".");
  // Covers -1 for a name without a dot and 0 for one like ".env", where a break would leave
  // nothing before it.
  if (dot <= 0) return name;
  return (
    <>
      {name.slice(0, dot)}
      <wbr />
      {name.slice(dot)}
    </>
  );
}

function PageChips({ file, state, citationsOf, onCitationOpen }: PageProps) {
  // The list of citations wins over the bare number in state.cited. The badge needs both a
  // citation and a handler to open it; if either is lacking, a positive number is shown as a plain
  // chip, and zero shows nothing.
  const citations = citationsOf?.(file) ?? [];
  const cited = state.cited ?? 0;
  return (
    <div className="pointer-events-none absolute -top-2.5 -right-1.5 flex gap-1">
      {file.missing && <UnavailableChip />}
      {state.isNew && (
        <span className={`${CHIP} border-transparent bg-success text-success-foreground`}>New</span>
      )}
      {citations.length > 0 && onCitationOpen ? (
        <CitedBadge citations={citations} onOpen={onCitationOpen} />
      ) : (
        cited > 0 && (
          <span
            title={`Cited ${cited} ${cited === 1 ? "time" : "times"} in this conversation`}
            className={`${CHIP} ${CITED_TONE}`}
          >
            Cited {cited}
          </span>
        )
      )}
    </div>
  );
}

/** A group of the listing that stands for a subfolder. */
export type FolderGroup = DeskGroup & { folder: DeskFolder };

/**
 * The stack takes a FolderGroup rather than a DeskGroup, so it can read folder.documentCount
 * without a check for a group of loose files.
 */
interface FolderStackProps extends SelectableCardProps {
  group: FolderGroup;
  thumbnail: ThumbnailSource;
  /** How many documents inside it are cited. */
  citedCount?: number;
}

/** One subfolder on the desk, as a stack of its first documents. */
export function FolderStack(props: FolderStackProps) {
  const { group, selected, citedCount = 0, onOpen } = props;
  const { name, folder } = group;
  const ref = useRef<HTMLDivElement>(null);
  // Takes the whole group but may return fewer images than files, since some thumbnails can't be
  // drawn; SheetFan gets whatever there is.
  const images = useThumbnails(group.files, props.thumbnail, ref);
  const menu = useDeskMenu();
  return (
    <CardFrame ref={ref} onHover={props.onHover}>
      <CardControl card={props} name={`folder ${name}`} menu={menu}>
        <SheetFan images={images} look={lookOf(props)} />
        <span className="mt-2 block h-12 text-center">
          <span className={`${CARD_NAME} line-clamp-2`}>{name}/</span>
          <span className="block truncate text-muted-foreground text-xs tabular-nums leading-4">
            {countText(folder.documentCount, folder.countsTruncated)}
            {citedCount > 0 && ` · ${citedCount} cited`}
          </span>
        </span>
      </CardControl>
      {props.onSelect && <Tick selected={selected} shown={props.selecting} />}
      <DeskMenu
        name={`${name}/`}
        actions={cardActions("Open folder", props)}
        menu={menu}
        shown={selected}
        className="top-1 right-1 rounded-sm border bg-popover shadow-xs"
      />
      {onOpen && (
        <PreviewButton
          label={`Preview folder ${name}`}
          onOpen={onOpen}
          className="right-1.5 bottom-15.5"
        />
      )}
    </CardFrame>
  );
}

/**
 * Here the citations are a required list, where Page asks a function for them, because they fill a
 * section beside the sheet.
 */
interface SingleDocumentProps extends FileCardProps {
  citations: readonly ConversationCitation[];
}

/** The only document of a folder, shown large and with its citations in place of a desk. */
export function SingleDocument(props: SingleDocumentProps) {
  const { file, state, citations, onOpen, onRemove } = props;
  const ref = useRef<HTMLDivElement>(null);
  const image = useThumbnail(file, props.thumbnail, ref);
  // An empty list has length 0, so the number from the state steps in. With two citations and
  // state.cited at 5 the chip says 2; with none it says 5.
  const cited = citations.length || (state.cited ?? 0);
  // Built once because it is placed either inside the open button or bare when the file can't be
  // opened. This sheet passes no look, as nothing here can be selected.
  const sheet = <Sheet image={image} label={extensionOf(file.name)} />;
  return (
    <div className="flex flex-wrap items-start gap-6 p-2 pt-4">
      <div ref={ref} className="group/card relative w-48 shrink-0">
        {onOpen ? (
          <button
            type="button"
            aria-label={`Open ${file.name}`}
            onClick={onOpen}
            className="block w-full cursor-pointer rounded-sm outline-ring outline-offset-4 focus-visible:outline-2"
          >
            {sheet}
          </button>
        ) : (
          sheet
        )}
        <div className="pointer-events-none absolute -top-2.5 -right-1.5 flex gap-1">
          {file.missing && <UnavailableChip />}
          {state.reading && <ReadingChip />}
          {cited > 0 && <span className={`${CHIP} ${CITED_TONE}`}>Cited {cited}</span>}
        </div>
      </div>
      <div className="min-w-0 flex-1 basis-48">
        <h2 title={file.path} className="wrap-anywhere font-semibold text-base">
          {file.name}
        </h2>
        <p className="text-muted-foreground text-xs">{extensionOf(file.name)}</p>
        <div className="mt-3 flex flex-wrap gap-2">
          {onOpen && <ActionButton variant="secondary" label="Open" onPress={() => onOpen()} />}
          {onRemove && (
            <ActionButton variant="ghost" label={REMOVE_LABEL} onPress={() => onRemove()} />
          )}
        </div>
        {citations.length > 0 && (
          <section aria-label={CITED_LABEL} className="-mx-2 mt-5">
            <CitationList citations={citations} onOpen={props.onCitationOpen} />
          </section>
        )}
      </div>
    </div>
  );
}

/**
 * The ref is an ordinary prop here and reaches the div through the spread in CardFrame.
 */
interface CardFrameProps extends Pick<SelectableCardProps, "onHover"> {
  ref: Ref<HTMLDivElement>;
  children: ReactNode;
}

/**
 * The rest props carry the ref, the children and data attributes such as data-page-card. They are
 * spread last, so a className passed in would replace "group/card relative", on which the hover
 * styles and the absolutely placed controls depend.
 */
function CardFrame({ onHover, ...props }: CardFrameProps) {
  return (
    <div
      className="group/card relative"
      onPointerEnter={() => onHover?.(true)}
      onPointerLeave={() => onHover?.(false)}
      {...props}
    />
  );
}

/**
 * The order is the precedence: a selected card that a range or marquee also covers stays
 * "selected", and a new file shows "new" only while it is neither. FolderStack leaves isNew out,
 * so a stack is never "new".
 */
function lookOf({ selected, hit }: SelectableCardProps, isNew = false): SheetLook {
  if (selected) return "selected";
  if (hit) return "hit";
  return isNew ? "new" : "plain";
}
