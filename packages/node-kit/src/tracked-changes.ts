/** A text that marks its tracked changes as "{--old--}{++new++}", as it reads once they are accepted. */
export function withChangesAccepted(text: string): string {
  return withoutStretches(text, "{--", "--}").replace(/\{\+\+|\+\+\}/g, "");
}

/** Removes what stands between two marks, and the marks. */
export function withoutStretches(text: string, open: string, close: string): string {
  let kept = "";
  for (let end = 0; ; ) {
    const start = text.indexOf(open, end);
    const last = start < 0 ? -1 : text.indexOf(close, start + open.length);
    if (last < 0) return kept + text.slice(end);
    kept += text.slice(end, start);
    end = last + close.length;
  }
}
