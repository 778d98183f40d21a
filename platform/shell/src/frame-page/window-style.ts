/** The style sheet of the window's document, for light and dark themes. */
export const WINDOW_STYLE = `
:root {
  --zoom: 1;
  zoom: var(--zoom);
  color-scheme: light dark;
  --surface: light-dark(#ffffff, #2b2b2e);
  --strip: light-dark(#f3f3f4, #1f1f21);
  --line: light-dark(#00000020, #ffffff24);
  --text: light-dark(#1d1d1f, #ececee);
  --faint: light-dark(#6b6b70, #a2a2a8);
  --hover: light-dark(#0000000f, #ffffff17);
  --accent: light-dark(#2f6fde, #4c8bf5);
  font: 13px/1.45 system-ui, "Segoe UI", Roboto, "Noto Sans", sans-serif;
  color: var(--text);
}
* { box-sizing: border-box; }
html, body { height: 100%; margin: 0; overflow: hidden; }
body { display: flex; flex-direction: column; background: var(--surface); user-select: none; cursor: default; }
button, input { font: inherit; color: inherit; }
[hidden] { display: none !important; }

#strip { display: flex; height: 32px; flex: none; align-items: stretch; background: var(--strip); border-bottom: 1px solid var(--line); }
#menus { display: flex; margin: 0; padding: 0 4px; list-style: none; align-items: center; }
#menus button { border: 0; background: none; border-radius: 5px; padding: 3px 9px; outline: none; }
#menus button:focus-visible, #menus [aria-expanded=true] { background: var(--hover); }
#menus [role=menu] {
  position: fixed; inset: auto; margin: 0; padding: 5px; min-width: 200px; list-style: none; color: inherit;
  max-height: calc(100% - 40px); overflow: auto;
  background: var(--surface); border: 1px solid var(--line); border-radius: 9px;
  box-shadow: 0 10px 32px #0000002e, 0 2px 6px #0000001f;
}
#menus [role=menu] button { display: flex; width: 100%; gap: 32px; justify-content: space-between; padding: 5px 10px; }
#menus [role=menu] button:focus { background: var(--accent); color: #fff; }
#menus kbd { font: inherit; color: var(--faint); }
#menus button:focus kbd { color: inherit; }
#menus [role=separator] { height: 1px; margin: 5px 8px; background: var(--line); }

.title { flex: 1; align-self: center; line-height: 32px; text-align: center; color: var(--faint); }
.window-buttons { display: flex; }
.window-buttons button { width: 42px; border: 0; background: none; font-size: 15px; }
.window-buttons button:hover { background: var(--hover); }
.window-buttons button:last-child:hover { background: #d93025; color: #fff; }
.corner { position: fixed; right: 0; bottom: 0; width: 14px; height: 14px; cursor: nwse-resize; z-index: 1; }

#content { position: relative; flex: 1; overflow: hidden; isolation: isolate; reading-flow: source-order; }
#content iframe {
  --left: 0px; --top: 0px; --width: 0px; --height: 0px;
  position: absolute; left: calc(var(--left) / var(--zoom)); top: calc(var(--top) / var(--zoom));
  width: calc(var(--width) / var(--zoom)); height: calc(var(--height) / var(--zoom)); border: 0; background: #fff;
}
/* A view is hidden until its first page has loaded: the browser could otherwise give presses on other pages to the
   window's document. It keeps its size, because in a minimised window the page would not learn a new one. */
#content iframe:not(.loaded, :first-child) { visibility: hidden; }
#content iframe:first-child { width: 100%; height: 100%; background: Canvas; }

dialog {
  border: 1px solid var(--line); border-radius: 12px; padding: 22px; color: inherit; background: var(--surface);
  box-shadow: 0 24px 70px #00000059;
}
dialog::backdrop { background: #0000004d; }
dialog h1 { margin: 0; font-size: 15px; font-weight: 600; }
dialog footer { display: flex; gap: 8px; justify-content: flex-end; }
dialog footer { transition: opacity 0.1s; }
dialog[aria-disabled="true"] footer { opacity: 0.5; }
dialog footer button {
  min-width: 84px; padding: 6px 14px; border: 1px solid var(--line); border-radius: 7px; background: var(--hover);
}
dialog footer button:hover { filter: brightness(0.96); }
dialog footer button.default { background: var(--accent); border-color: transparent; color: #fff; }
dialog footer button:disabled { opacity: 0.45; }
dialog :focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }

.message { width: min(480px, 90%); }
.message[open] { display: grid; grid-template: minmax(0, 1fr) auto / auto 1fr; gap: 18px 16px; max-height: 90%; }
.message .text { display: flex; flex-direction: column; min-height: 0; }
.message .sign {
  width: 34px; height: 34px; border-radius: 50%; font: 600 19px/34px system-ui, sans-serif; text-align: center;
  background: var(--accent); color: #fff;
}
.message.warning .sign { background: #e8a317; }
.message.error .sign { background: #d93025; }
.message p { margin: 6px 0 0; color: var(--faint); white-space: pre-wrap; overflow-wrap: anywhere; overflow: auto; user-select: text; }
.message p:empty { display: none; }
.message footer { grid-column: 1 / -1; }

.picker { width: min(760px, 94%); height: min(540px, 90%); }
.picker form { height: 100%; display: flex; flex-direction: column; gap: 12px; }
.picker .path { display: flex; gap: 8px; }
.picker .path button { width: 32px; border: 1px solid var(--line); border-radius: 7px; background: var(--hover); }
.picker input { flex: 1; padding: 5px 9px; border: 1px solid var(--line); border-radius: 7px; background: transparent; }
.picker .browse { flex: 1; min-height: 0; display: flex; border: 1px solid var(--line); border-radius: 9px; overflow: hidden; }
.picker nav { width: 150px; padding: 6px; background: var(--strip); border-right: 1px solid var(--line); overflow: auto; }
.picker nav button, .picker .entries button {
  display: block; width: 100%; padding: 5px 9px; border: 0; border-radius: 6px; background: none; text-align: left;
  overflow: hidden; text-overflow: ellipsis; white-space: nowrap; outline-offset: -2px;
}
.picker nav button:hover, .picker .entries button:hover { background: var(--hover); }
.picker .entries button { content-visibility: auto; contain-intrinsic-block-size: auto 28px; }
.picker .entries { flex: 1; padding: 6px; overflow: auto; }
.picker [role=listbox]:focus-visible { outline-offset: -2px; }
.picker .entries input { width: 100%; margin-bottom: 4px; }
.picker .entries button[aria-selected=true] { background: var(--accent); color: #fff; }
.picker .entries button::before {
  content: ""; display: inline-block; width: 15px; height: 12px; margin-right: 9px; vertical-align: -1px;
  border-radius: 2px; background: #d8a53b;
}
.picker .entries .file::before { width: 11px; height: 14px; margin: 0 11px 0 2px; background: none; border: 1.5px solid currentColor; opacity: 0.6; }
.picker .entries button:disabled { opacity: 0.45; background: none; }
.picker .name { display: flex; gap: 10px; align-items: center; }
.picker .empty { color: var(--faint); text-align: center; }
.picker .failure { margin: 0; color: #d93025; }
.picker .failure:empty { display: none; }

/* Backgrounds go with forced colours. */
@media (forced-colors: active) {
  #menus [role=menu] button:focus, .picker .entries button[aria-selected=true] {
    forced-color-adjust: none; background: Highlight; color: HighlightText;
  }
  #menus button:focus-visible, #menus [aria-expanded=true] { outline: 2px solid Highlight; }
}
.picker footer .create { margin-right: auto; }
`;
