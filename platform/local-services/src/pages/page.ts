/*
 * Turns a title and content into a complete HTML reply with its security headers. The title and
 * the address in next are escaped by html, while the content arrives as markup and is set into a
 * shared frame. The one stylesheet is joined in as it stands, and the policy admits it by its
 * hash.
 */
import { createHash } from "node:crypto";
import type { Reply } from "../server/route.ts";
import { type Html, html } from "./html.ts";
import { STYLE } from "./style.ts";

export interface Page {
  title: string;
  content: Html;
  status?: number;
  /** Where the page's forms may lead to beside this server, such as an app's callback address. */
  formTargets?: readonly string[];
  /** Shown by the browser right after the page. */
  next?: string;
}

/**
 * Nothing but STYLE may stand between the style tags, not even a line break, or the hash no longer
 * fits.
 */
const STYLE_HASH = createHash("sha256").update(STYLE).digest("base64");

/**
 * Percent-encoding leaves no quotes, ampersands or angle brackets, so html inserts this unchanged.
 */
const ICON = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32"><rect width="32" height="32" rx="8" fill="#3a4ad9"/><path d="M8 10h16M16 10v13" stroke="#fff" stroke-width="3.5" stroke-linecap="round"/></svg>',
)}`;

/** A page of the service in the browser. It loads nothing and runs no script. */
export function page({ title, content, status = 200, formTargets = [], next }: Page): Reply {
  const policy = [
    "default-src 'none'",
    `style-src 'sha256-${STYLE_HASH}'`,
    "img-src data:",
    `form-action ${["'self'", ...formTargets].join(" ")}`,
    "base-uri 'none'",
    "frame-ancestors 'none'",
  ];
  // Ends at the style tag because html would escape the quotes in STYLE, and browsers would then
  // reject it.
  const { markup } = html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title} · Tavri</title>
<link rel="icon" href="${ICON}">
${next && html`<meta http-equiv="refresh" content="0;url=${next}">`}
<style>`;
  // Under a no-referrer policy browsers would post forms with the origin "null", which
  // assertOwnPage refuses.
  return {
    status,
    headers: {
      "content-type": "text/html; charset=utf-8",
      "cache-control": "no-store",
      "content-security-policy": policy.join("; "),
      "referrer-policy": "same-origin",
      "x-content-type-options": "nosniff",
    },
    body: `${markup}${STYLE}</style>
</head>
<body>
${frame(content).markup}
</body>
</html>
`,
  };
}

function frame(content: Html): Html {
  return html`<header><img src="${ICON}" alt="" width="28" height="28"><span class="name">Tavri</span><span class="place">on this computer</span></header>
<main>${content}</main>
<footer>Accounts, plans and documents here stay on this computer. Nothing is sent over the network, and no money is charged.</footer>`;
}
