/** Time limit of each request to the token endpoint. The rotation lock derives its own from it. */
export const FETCH_TIMEOUT_MS = 15_000;
