/** Props for an area that scrolls and holds no control: it takes the focus, so arrow keys scroll it. */
export const KEYBOARD_SCROLLABLE = { tabIndex: 0 } as const;
