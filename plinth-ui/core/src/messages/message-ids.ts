/** The built-in texts of the components, by component. */
const MESSAGE_KEYS = {
  alertDialog: ["close"],
  audioPlayer: ["audioTimeline", "pause", "play"],
  buttonSelect: ["more", "moreWithLabel"],
  calendar: ["nextMonth", "nextYear", "previousMonth", "previousYear", "selectMonth", "selectYear"],
  colorInput: [
    "add",
    "addColor",
    "cancel",
    "colorFormat",
    "colorPresets",
    "customColors",
    "hexField",
    "indeterminate",
    "newColor",
    "noColor",
    "removeColor",
    "transparent",
  ],
  colorSwatch: ["none"],
  dateField: ["openCalendar"],
  drawer: ["close"],
  editor: [
    "action",
    "addLink",
    "backgroundColor",
    "bold",
    "cancel",
    "close",
    "copy",
    "cut",
    "editLink",
    "editingArea",
    "fontColor",
    "help",
    "italic",
    "linkAnnotation",
    "mention",
    "openHelpDialog",
    "paste",
    "redo",
    "removeLink",
    "save",
    "selectAll",
    "shortcut",
    "submit",
    "toolbarFocus",
    "underline",
    "undo",
  ],
  fileInput: ["chooseFile", "fileCount", "noFileChosen"],
  fileList: ["loading", "removeHint"],
  fileUploader: ["dropzoneLabel", "uploadButton"],
  freehandCanvas: ["canvasDescription", "canvasLabel", "redo", "undo"],
  imageDropZone: ["selectImage"],
  imageGallery: ["cancel", "delete", "loading"],
  inlineAlert: ["close"],
  pagination: ["goToPage", "nextPage", "pageXofY", "prevPage"],
  select: ["clear", "more", "search", "selectAll"],
  stepper: ["completed", "label", "step"],
  table: ["loading"],
  tag: ["remove"],
  taggedPagination: ["nextPage", "prevPage"],
  toolbar: ["more"],
  treeView: ["collapse", "expand", "rename"],
  useMedia: ["paused", "playing"],
  videoPlayer: [
    "enterFullScreen",
    "exitFullScreen",
    "loading",
    "mute",
    "pause",
    "play",
    "unmute",
    "videoTimeline",
  ],
} as const satisfies Record<string, readonly string[]>;

type Component = keyof typeof MESSAGE_KEYS;
type Key<C extends Component> = (typeof MESSAGE_KEYS)[C][number];

/** A component's message: its id in catalogues, and its English wording. */
export interface MessageDescriptor {
  readonly id: string;
  readonly defaultMessage?: string;
}

const NAMESPACE = "plu";

/**
 * The texts of one component, by short name:
 * `declareMessages("drawer", { close: "Close" }).close` has the id `plu.drawer.close`.
 */
export function declareMessages<
  C extends Component,
  const Defaults extends { [K in Key<C>]?: string },
>(component: C, defaults: Defaults): { readonly [K in keyof Defaults]: MessageDescriptor } {
  const entries = Object.entries(defaults).map(([key, defaultMessage]) => [
    key,
    { id: messageId(component, key), defaultMessage },
  ]);
  return Object.fromEntries(entries);
}

/** The full ids, grouped by their last segment, which older catalogues use as the id. */
export const messageIdsByBareId: Readonly<Record<string, readonly string[]>> = groupByBareId();

/** The id that older catalogues have for a text, if it is one of a component's. */
export function bareIdOf(id: string): string | undefined {
  return id.startsWith(`${NAMESPACE}.`) ? id.slice(id.lastIndexOf(".") + 1) : undefined;
}

function messageId(component: string, key: string): string {
  return `${NAMESPACE}.${component}.${key}`;
}

function groupByBareId(): Record<string, string[]> {
  const groups: Record<string, string[]> = {};
  for (const [component, keys] of Object.entries(MESSAGE_KEYS)) {
    for (const key of keys) {
      groups[key] ??= [];
      groups[key].push(messageId(component, key));
    }
  }
  return groups;
}
