import { useMemo } from "react";
import { type OverlayTriggerAria, useOverlayTrigger } from "react-aria/useOverlayTrigger";
import {
  type OverlayTriggerProps,
  type OverlayTriggerState,
  useOverlayTriggerState,
} from "react-stately/useOverlayTriggerState";
import { useStableProps } from "../utils/use-stable-props.ts";

/** What opens, as screen readers announce it at the trigger. */
export type OverlayKind = Parameters<typeof useOverlayTrigger>[0]["type"];

/** An overlay's open state, with the props for its trigger and its content. */
export function useOverlayOpening(
  type: OverlayKind,
  stateProps: OverlayTriggerProps,
): readonly [OverlayTriggerState, OverlayTriggerAria] {
  const state = useStableProps(useOverlayTriggerState(stateProps));
  const aria = useOverlayTrigger({ type }, state);
  const triggerProps = useStableProps(aria.triggerProps);
  const overlayProps = useStableProps(aria.overlayProps);
  return [state, useMemo(() => ({ triggerProps, overlayProps }), [triggerProps, overlayProps])];
}
