import type { PDFDocumentProxy } from "pdfjs-dist";
import { z } from "zod";
import {
  additionKey,
  listAnnotations,
  planAdditions,
  planChanges,
  planRemovals,
} from "./annotations.ts";
import { listFields, planFieldValues } from "./fields.ts";
import type { Place } from "./incremental-write.ts";
import { findText, getPageText } from "./page-text.ts";
import {
  type AnnotationChange,
  AnnotationChangeSchema,
  checked,
  type FieldValue,
  FieldValueSchema,
  type NewAnnotation,
  NewAnnotationSchema,
} from "./requests.ts";
import type { Plan } from "./revision-writer.ts";

/** The SDK event that reports a script's change. */
export type ChangeEvent =
  "annotations.create" | "annotations.update" | "annotations.delete" | "formFieldValues.update";

/** The PDF that a script works on: one in a viewer, or bytes alone. */
export interface ScriptTarget {
  /** Resolves when nobody is at work in the document. Throws when that takes too long. */
  untilPause(longestWaitMs?: number): Promise<void>;
  /** Runs the work on the document with all edits so far. */
  read<T>(work: (document: PDFDocumentProxy) => Promise<T>): Promise<T>;
  /** Plans a change against that document and writes it in a pause, whole or not at all. */
  change(
    event: ChangeEvent,
    plan: (document: PDFDocumentProxy) => Promise<Plan>,
  ): Promise<Map<string, Place>>;
}

export type ScriptOperations = ReturnType<typeof createScriptOperations>;

/** What agents' scripts can do with a PDF. Only plain data goes in and comes out. */
export function createScriptOperations({ untilPause, read, change }: ScriptTarget) {
  return {
    untilPause,

    getPageText: (pageIndex: number) => read((document) => getPageText(document, pageIndex)),

    findText: async (text: string, pageIndex?: number) =>
      read((document) => findText(document, checked(z.string(), text), pageIndex ?? undefined)),

    listAnnotations: (pageIndex?: number) =>
      read((document) => listAnnotations(document, pageIndex ?? undefined)),

    /** Returns the ids of the new annotations, in the order of the list. */
    async addAnnotations(list: NewAnnotation[]): Promise<string[]> {
      const requests = checked(z.array(NewAnnotationSchema).min(1), list);
      const places = await change("annotations.create", async (document) => ({
        changes: await planAdditions(document, requests),
      }));
      return requests.map((_, position) => places.get(additionKey(position))!.id);
    },

    async changeAnnotations(list: AnnotationChange[]): Promise<void> {
      const requests = checked(z.array(AnnotationChangeSchema).min(1), list);
      await change("annotations.update", async (document) => ({
        changes: await planChanges(document, requests),
      }));
    },

    async removeAnnotations(ids: string[]): Promise<void> {
      const requests = checked(z.array(z.string()).min(1), ids);
      await change("annotations.delete", async (document) => ({
        changes: await planRemovals(document, requests),
      }));
    },

    listFields: () => read(listFields),

    async setFields(values: Record<string, FieldValue>): Promise<void> {
      const requests = checked(z.record(z.string(), FieldValueSchema), values);
      if (Object.keys(requests).length === 0) throw new Error("No field is named.");
      await change("formFieldValues.update", (document) => planFieldValues(document, requests));
    },
  };
}
