const PATHS = [
  /^\/me$/,
  /^\/me\/(profile|sessions|tokens|usage)(\/[\w-]{1,64})?$/,
  /^\/operator\/(settings|spend-guard|spend-guard\/check)$/,
  /^\/operator\/accounts(\?[\w=&%.+-]{0,200})?$/,
  /^\/operator\/accounts\/[\w-]{1,64}\/(suspend|unsuspend|quota)$/,
]
const METHODS: readonly unknown[] = ['GET', 'POST', 'PATCH', 'DELETE']

/**
 * Whether a settings page may send this request to the server with the user's token. All requests that aren't listed
 * are rejected.
 */
export const isAllowedAccountRequest = (method: unknown, path: unknown): boolean =>
  METHODS.includes(method) && typeof path === 'string' && PATHS.some((each) => each.test(path))
