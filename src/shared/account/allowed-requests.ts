const PATHS = [
  /^\/me$/,
  /^\/me\/(profile|sessions|tokens|usage)(\/[\w-]{1,64})?$/,
  /^\/operator\/(settings|spend-guard|spend-guard\/check)$/,
  /^\/operator\/accounts(\?[\w=&%.+-]{0,200})?$/,
  /^\/operator\/accounts\/[\w-]{1,64}\/(suspend|unsuspend|quota)$/,
]
const METHODS: readonly unknown[] = ['GET', 'POST', 'PATCH', 'DELETE']

/** Whether settings pages may send this request with the user's token. All other requests are rejected. */
export const isAllowedAccountRequest = (method: unknown, path: unknown): boolean =>
  METHODS.includes(method) && typeof path === 'string' && PATHS.some((each) => each.test(path))
