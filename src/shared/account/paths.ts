const PATHS = [
  /^\/me$/,
  /^\/me\/(profile|sessions|tokens|usage)(\/[\w-]{1,64})?$/,
  /^\/operator\/(settings|spend-guard|spend-guard\/check)$/,
  /^\/operator\/accounts(\?[\w=&%.+-]{0,200})?$/,
  /^\/operator\/accounts\/[\w-]{1,64}\/(suspend|unsuspend|quota)$/,
]
const METHODS: readonly unknown[] = ['GET', 'POST', 'PATCH', 'DELETE']

/** What the settings' pages may ask of the server with the person's own token, and nothing else. */
export const isAccountRequest = (method: unknown, path: unknown): boolean =>
  METHODS.includes(method) && typeof path === 'string' && PATHS.some((each) => each.test(path))
