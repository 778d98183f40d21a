import type { ModelAuthStatus, TavriAuthStatus } from "@kyr/desktop-protocol/records.ts";
import type { ModelOption } from "@kyr/desktop-protocol/results.ts";
import { createStore, derive } from "./store.ts";

/** The cloud sign-in; null until the main process has answered. */
export const authStatus = createStore<TavriAuthStatus | null>(null);

/** The message of the last sign-in call that failed. */
export const authError = createStore<string | undefined>(undefined);

/** Which model providers can be used; null until the main process has answered. */
export const modelAuthStatus = createStore<ModelAuthStatus | null>(null);

/** The models that the pickers offer. */
export const modelOptions = createStore<readonly ModelOption[]>([]);

/** The model of a job that names none. */
export const defaultModel = derive([modelAuthStatus], (status) => status?.model ?? undefined);
