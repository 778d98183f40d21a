/** A record whose members the service defines. The client passes it on unchanged. */
export type Members = Readonly<Record<string, unknown>>;

/** The members that are not undefined. */
export function whenPresent(members: Members): Members {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined));
}

/** The members that are not undefined, null, false, 0 or an empty text. */
export function whenSet(members: Members): Members {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value));
}
