/*
 * Joins the desk with the model and the unsafe choice, and starts the job from them. Each render
 * derives the workspace, what is missing and the model in effect from current state, so submitting
 * uses the values that the person sees. With something missing, a submit only counts a refused
 * press.
 */
import { useRef, useState } from "react";
import { scopeDeskRequest } from "../chat/composer/desk-request.ts";
import { effortFor } from "../chat/composer/model-picker.tsx";
import type { ModelChoice, NewJobComposerProps } from "./start-screen-props.ts";
import { deriveJobTitle, missingOf, workspaceChoiceOf } from "./start-state.ts";
import { useStartDesk } from "./use-start-desk.ts";

/** Everything that the parts of the start screen show and call. */
export type StartScreen = ReturnType<typeof useStartScreen>;

/** The start screen's desk, the choices that go with the request, and the start itself. */
export function useStartScreen(props: NewJobComposerProps) {
  const desk = useStartDesk(props);
  const [chosen, setChosen] = useState<ModelChoice>();
  const [unsafe, setUnsafe] = useState(false);
  const inputRef = useRef<HTMLTextAreaElement>(null);
  const sampleOfferRef = useRef<HTMLButtonElement>(null);

  const workspace = workspaceChoiceOf(desk.state);
  const missing = missingOf(desk.state, desk.message);
  // Resets the count during render, so that a later gap doesn't begin with old presses. The
  // condition is false in the next pass, which ends the repetition.
  if (missing === undefined && desk.refusedPresses > 0) desk.change({ refusedPresses: 0 });
  const model = modelInEffect(props, chosen);
  const deskMode = "empty" in workspace ? "landing" : "documents";

  function submit(): void {
    if (missing) {
      desk.change(({ refusedPresses }) => ({ refusedPresses: refusedPresses + 1 }));
      return;
    }
    const { message, requestFiles, requestFolders, previewing } = desk;
    const request = scopeDeskRequest(message.trim(), [...requestFiles], [...requestFolders.keys()]);
    // A tuple of none or one, so that without a preview the last argument is left out altogether.
    const previewPath: [string?] = previewing ? [previewing.absolutePath] : [];
    props.onCreate(deriveJobTitle(message), workspace, request, model, unsafe, ...previewPath);
  }

  return {
    ...desk,
    props,
    mode: props.onThumbnail ? deskMode : "chat",
    isSampleReady: desk.sampleState === "ready",
    missing,
    canSubmit: missing === undefined,
    model,
    setChosen,
    unsafe,
    setUnsafe,
    inputRef,
    sampleOfferRef,
    submit,
  } as const;
}

function modelInEffect(
  { modelOptions = [], defaultModel }: NewJobComposerProps,
  chosen: ModelChoice | undefined,
): ModelChoice | undefined {
  // A choice counts only while its model is still offered; otherwise the default applies, even if
  // the options don't list it.
  if (modelOptions.some(({ id }) => id === chosen?.modelId)) return chosen;
  if (defaultModel === undefined) return undefined;
  const option = modelOptions.find(({ id }) => id === defaultModel);
  return { modelId: defaultModel, thinkingLevel: effortFor(option) };
}
