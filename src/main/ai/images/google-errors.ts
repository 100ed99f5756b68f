/*
 * Turns error texts from Google's services into one short sentence, and returns a text unchanged
 * if no API error is found in it.
 */
import { findInnerApiError } from '../../../shared/ai/errors.ts'

/** Converts an error of Google's services to a sentence that users can understand. */
export function explainGoogleError(raw: string): string {
  const inner = findInnerApiError(raw)
  if (!inner) return raw
  const { message, code } = inner
  // Must come before the rate limit, because a 429 whose message mentions prepayment credits would
  // otherwise be reported as one.
  if (code === 402 || /prepayment credits/i.test(message))
    return `Google refused the request: out of prepaid credits (${message})`
  if (code === 429 || /RESOURCE_EXHAUSTED|exceeded your current quota/i.test(message)) {
    if (!/limit:\s*0(?!\w)/.test(message)) return `Google’s rate limit: ${message}`
    const model = /model:\s*([\w.-]+)/.exec(message)?.[1]
    // A model such as `gemini-2.5-image` becomes 'the image model', while names without 'image'
    // are shown as they are.
    const what = !model ? 'this model' : /image/i.test(model) ? 'the image model' : model
    return `Google: no quota for ${what} on this account (limit 0)`
  }
  return `Gemini API: ${message}`
}
