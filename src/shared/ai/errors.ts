/** Error codes of AI runs and the messages that users see for them. */

export type AiErrorCode =
  | 'disabled'
  | 'over-limit'
  | 'no-provider'
  | 'unsupported'
  | 'no-model'
  | 'cancelled'
  | 'timeout'
  | 'bad-output'
  | 'signed-out'
  | 'rate-limited'
  | 'network'
  | 'refused'
  | 'too-large'
  // errors that occur in the editor
  | 'nothing-selected'
  | 'missing-fonts'
  | 'busy'
  | 'apply'

/** An error of an AI run in the main process. Pages receive its code and message in an event. */
export class AiError extends Error {
  constructor(
    readonly code: AiErrorCode,
    message: string,
  ) {
    super(message)
  }
}

/** An error of an AI run in a page. */
export class AiRunError extends AiError {}

export const createCancelledError = () => new AiRunError('cancelled', 'Cancelled.')

const KINDS: readonly (readonly [AiErrorCode, RegExp])[] = [
  [
    'signed-out',
    /isn.t signed in|not logged in|not signed in|unauthori[sz]ed|\b401\b|invalid api key|authenticat/i,
  ],
  ['rate-limited', /rate.?limit|\b429\b|usage limit|quota|too many requests|resource.?exhausted|overloaded/i],
  ['network', /ECONN|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|fetch failed|socket hang up|connection refused/i],
  ['refused', /refus|content.?policy|safety|blocked/i],
  ['no-model', /model .*(not found|does not exist)|no such model|unknown model/is],
  ['too-large', /context.?length|too long|too large|maximum context/i],
]

/**
 * Creates an error from a provider's message. The error code is derived from words in the message, such as "rate
 * limit".
 */
export function classifyProviderError(message: string, fallback: AiErrorCode = 'network'): AiError {
  const text = message || 'The provider failed.'
  return new AiError(KINDS.find(([, pattern]) => pattern.test(text))?.[0] ?? fallback, text)
}

/** Messages for users, by error code. They are in English, and the code that shows them translates them. */
export const AI_MESSAGES: Readonly<Record<AiErrorCode, string>> = {
  'no-provider': 'Connect an AI provider in Settings › AI to use AI features.',
  'signed-out': "You're signed out of your AI provider. Sign in and try again.",
  'rate-limited': 'Too many requests right now. Try again in a moment.',
  refused: "This request can't be completed. Try rephrasing it.",
  'bad-output': 'Something went wrong. Try again.',
  network: "Couldn't connect to your AI provider. Check your connection and try again.",
  timeout: 'This is taking longer than expected. Try again.',
  cancelled: 'Stopped.',
  disabled: 'AI features are turned off. Turn them on in Settings › AI.',
  'over-limit': "You've used all your AI credits for this month.",
  'too-large': 'Your selection is too large. Try selecting fewer layers.',
  unsupported: "This AI provider can't do this. Pick another one in Settings › AI.",
  'no-model': 'Pick a model for your AI provider in Settings › AI.',
  'nothing-selected': 'Select something first.',
  'missing-fonts': 'Some text layers use missing fonts. Replace the missing fonts to edit them.',
  busy: "Finish what you're doing on the canvas, then try again.",
  apply: "The changes couldn't be applied.",
}

/**
 * Returns the message to show for an error. The error's own message is only used if it is more specific, for example if
 * it names the monthly limit.
 */
export const errorMessageFor = (code: string, ownMessage?: string): string | undefined =>
  ownMessage && (code === 'over-limit' || code === 'nothing-selected')
    ? ownMessage
    : AI_MESSAGES[code as AiErrorCode]

/**
 * Removes the escape characters from an error that was encoded as JSON several times, as it appears in a program's log.
 */
function unescapeNested(raw: string): string {
  let text = raw
  for (let round = 0; round < 6; round++) {
    const next = text.replaceAll('\\\\', '\\').replaceAll('\\n', ' ').replaceAll('\\"', '"')
    if (next === text) break
    text = next
  }
  return text
}

/** Finds the provider's own message inside a longer error text. Returns null if there is none. */
export function findInnerApiError(raw: string): { message: string; code?: number } | null {
  const text = unescapeNested(raw)
  const message = [...text.matchAll(/"message"\s*:\s*"([^"]*)"/g)]
    .map(([, value]) => value!.replace(/\s+/g, ' ').trim())
    .filter((value) => value && !value.startsWith('{'))
    .at(-1)
  if (!message) return null
  const code = /"code"\s*:\s*(\d{3})/.exec(text)?.[1]
  return { message, ...(code && { code: Number(code) }) }
}

export const toReadableError = (raw: string): string => findInnerApiError(raw)?.message ?? raw.trim()
