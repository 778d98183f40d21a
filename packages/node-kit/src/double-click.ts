/** More than a system lets pass between two clicks of a double click, unless somebody has set it very slow. */
const LONGEST_PAUSE_MS = 1000;

/**
 * Lets the second click of a double click whose first one was elsewhere, such as on the card that has opened this
 * editor's document, only focus the editor. It would select a word, and what is typed next would replace that.
 */
export function refuseStrayDoubleClicks(editor: HTMLElement, focus: () => void): void {
  let pressedAt = -Infinity;
  const onPress = (event: MouseEvent) => {
    if (event.detail !== 2 || event.timeStamp - pressedAt < LONGEST_PAUSE_MS) {
      pressedAt = event.timeStamp;
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
    focus();
  };
  editor.addEventListener("mousedown", onPress, { capture: true });
}
