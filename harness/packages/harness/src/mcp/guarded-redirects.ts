import { fetchChecked } from "./checked-fetch.ts";
import type { UrlGuard } from "./url-guard.ts";

const MAX_REDIRECTS = 5;

const STATUSES_KEEPING_THE_REQUEST = [307, 308];
const REDIRECT_STATUSES = [301, 302, 303, ...STATUSES_KEEPING_THE_REQUEST];

export interface GuardedRequestOptions {
  /** Checks every address before a request goes there. */
  validate: UrlGuard;
  /** Sends one request, to the address that was checked unless another sender is given. */
  fetch?: (url: URL, init: RequestInit) => Promise<Response>;
}

export function isRedirect({ status }: Response): boolean {
  return REDIRECT_STATUSES.includes(status);
}

/** Sends a request and follows its redirects, each of which is checked like the first address. */
export async function followRedirectsGuarded(
  url: string,
  request: RequestInit,
  { validate, fetch: send = fetchChecked }: GuardedRequestOptions,
): Promise<Response> {
  let target = await validate(url);
  let init: RequestInit = { ...request, redirect: "manual" };
  for (let redirects = 0; ; redirects++) {
    const response = await send(target, init);
    if (!isRedirect(response)) return response;
    await response.body?.cancel();
    const location = response.headers.get("location");
    if (location === null) {
      throw new Error(`mcp: ${target} returned ${response.status} with no Location header`);
    }
    const next = await validate(new URL(location, target).href);
    if (redirects === MAX_REDIRECTS) {
      throw new Error(`mcp: more than ${MAX_REDIRECTS} redirects starting from ${url}`);
    }
    if (next.origin !== target.origin) init = withoutAuthorization(init);
    if (!STATUSES_KEEPING_THE_REQUEST.includes(response.status)) {
      init = { ...init, method: "GET", body: null };
    }
    target = next;
  }
}

function withoutAuthorization(init: RequestInit): RequestInit {
  const headers = new Headers(init.headers);
  headers.delete("authorization");
  return { ...init, headers };
}
