import type { FastifyInstance } from 'fastify'
import { SIZES } from '../../src/shared/cloud/limits.ts'
import { Refusal } from '../refusal.ts'

/** More than the largest library's list of assets has. Reading so many takes a moment, and nobody else is answered then. */
const MOST_VALUES = 2_000_000

const [COMMA, LIST, OBJECT] = [...',[{'].map((sign) => sign.charCodeAt(0))

/** Each value but the first follows one of these signs. Texts hold some too, but few for their length. */
function hasTooManyValues(text: string): boolean {
  let signs = 0
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if ((code === COMMA || code === LIST || code === OBJECT) && ++signs > MOST_VALUES) return true
  }
  return false
}

/** Reads JSON as before, but no large text of millions of empty lists. */
export function readJson(app: FastifyInstance): void {
  const read = app.getDefaultJsonParser('error', 'error')
  app.addContentTypeParser('application/json', { parseAs: 'string' }, (request, text, done) => {
    if (text.length > SIZES.json && hasTooManyValues(String(text)))
      return done(new Refusal('too_large', 'That is too large'))
    return read(request, String(text), done)
  })
}
