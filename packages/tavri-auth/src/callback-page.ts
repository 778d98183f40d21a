/** The page that the browser shows when a sign-in has ended. Each line is HTML: escape outside text. */
export function callbackPage(title: string, lines: readonly string[], failed: boolean): string {
  // The title and the lines go in as they are, so a caller must escape text from outside first.
  // The styles are inline because the sign-in listener answers 404 to any path but its callback.
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="color-scheme" content="light dark">
<title>${title} · Tessary</title>
<style>${STYLE}</style>
</head>
<body>
<main>
<p class="wordmark">Tessary</p>
<svg class="badge ${failed ? "failed" : "done"}" viewBox="0 0 24 24" aria-hidden="true"><path d="${failed ? CROSS : CHECK}"/></svg>
<h1>${title}</h1>
${lines.map((line) => `<p>${line}</p>`).join("\n")}
</main>
</body>
</html>
`;
}

/**
 * The ampersand goes first, or it would escape the other replacements again: "<" would end as
 * "&amp;lt;" instead of "&lt;".
 */
export function escapeHtml(text: string): string {
  return text
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;")
    .replaceAll('"', "&quot;");
}

/**
 * Both paths are drawn for the 24 by 24 viewBox of the badge, and show only through the stroke set
 * in the styles.
 */
const CHECK = "M7 12.5l3.5 3.5L17 8.5";
const CROSS = "M8 8l8 8M16 8l-8 8";

/**
 * light-dark() picks its colour by the color-scheme that the page's meta tag declares. The
 * wrapping rule on main lets a long error description break instead of overflowing the card.
 */
const STYLE = `
:root {
  --page: light-dark(#f4f4f2, #161618);
  --card: light-dark(#ffffff, #232326);
  --edge: light-dark(#e3e3df, #38383c);
  --text: light-dark(#1c1c1e, #f2f2f3);
  --quiet: light-dark(#66666b, #a5a5ac);
  --done: light-dark(#1f7a45, #3da568);
  --failed: light-dark(#b93636, #d75a5a);
}
* { box-sizing: border-box; }
body {
  min-height: 100vh;
  margin: 0;
  padding: 24px;
  display: grid;
  place-items: center;
  background: var(--page);
  color: var(--text);
  font: 16px/1.5 system-ui, sans-serif;
}
main {
  width: 100%;
  max-width: 400px;
  padding: 32px;
  border: 1px solid var(--edge);
  border-radius: 16px;
  background: var(--card);
  text-align: center;
  overflow-wrap: anywhere;
}
h1 { margin: 16px 0 8px; font-size: 22px; line-height: 1.3; }
p { margin: 8px 0 0; color: var(--quiet); text-wrap: balance; }
.wordmark { margin: 0 0 24px; color: var(--text); font-weight: 600; }
.badge { width: 56px; height: 56px; border-radius: 50%; }
.badge path { fill: none; stroke: #fff; stroke-width: 2; stroke-linecap: round; stroke-linejoin: round; }
.done { background: var(--done); }
.failed { background: var(--failed); }
`;
