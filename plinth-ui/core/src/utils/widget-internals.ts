/**
 * Everything that the components take from the widget library's private paths. Those may change in
 * any release, so the library's version is pinned and this is the one module to check after an upgrade.
 */

export { useIsHidden } from "react-aria/private/collections/Hidden";
export { isElementInChildOfActiveScope } from "react-aria/private/focus/FocusScope";
export { focusSafely } from "react-aria/private/interactions/focusSafely";
export { FocusableContext } from "react-aria/private/interactions/useFocusable";
export {
  getInteractionModality,
  isFocusVisible,
} from "react-aria/private/interactions/useFocusVisible";
export { ariaHideOutside } from "react-aria/private/overlays/ariaHideOutside";
export { useOverlayFocusContain } from "react-aria/private/overlays/Overlay";
export { getNonce } from "react-aria/private/utils/getNonce";
export { getScrollParent } from "react-aria/private/utils/getScrollParent";
export { isScrollable } from "react-aria/private/utils/isScrollable";
export { willOpenKeyboard } from "react-aria/private/utils/keyboard";
export { isAndroid, isIOS, isWebKit } from "react-aria/private/utils/platform";
export { scrollIntoView } from "react-aria/private/utils/scrollIntoView";
export { getActiveElement } from "react-aria/private/utils/shadowdom/DOMFunctions";
