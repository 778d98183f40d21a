import type { PDFPageView } from "pdfjs-dist/web/pdf_viewer.mjs";

/** What pdf.js tells of an annotation that is a field, or one of a field's buttons. */
interface Widget {
  id: string;
  fieldName?: string;
  /** The form's own words for the field. */
  alternativeText?: string;
  radioButton?: boolean;
  buttonValue?: string | null;
}

/** Makes the fields of a page that has just been drawn usable without mouse and without sight. */
export function prepareControls({ source }: { source: PDFPageView }): void {
  const layer = source.annotationLayer?.div;
  if (!layer?.querySelector("input, select, textarea")) return;
  // Tab goes on from the last field of a page to the first one of the next. It would stop at the page's text between
  // them, where what is typed gets lost, and the next value would go into the field that this one was for.
  if (source.textLayer) source.textLayer.div.tabIndex = -1;
  source.pdfPage?.getAnnotations().then(
    (widgets: Widget[]) => nameControls(layer, widgets),
    // The document has been closed.
    () => {},
  );
}

/** pdf.js gives the form's words for a field to the box around it, where they say nothing at the field itself. */
function nameControls(layer: Element, widgets: readonly Widget[]): void {
  for (const { id, fieldName, alternativeText, radioButton, buttonValue } of widgets) {
    const control = layer.querySelector<HTMLElement>(`[data-element-id="${id}"]`);
    if (!control || !fieldName) continue;
    const name = alternativeText || fieldName;
    control.ariaLabel = radioButton && buttonValue ? `${name}: ${buttonValue}` : name;
    control.title = alternativeText ?? "";
    control.closest("section")?.removeAttribute("title");
  }
}
