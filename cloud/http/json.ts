import type { FastifyInstance } from 'fastify'
import { COUNTS, SIZES } from '../../src/shared/cloud/limits.ts'
import { Refusal } from '../refusal.ts'

declare module 'fastify' {
  interface FastifyContextConfig {
    /** The values that its JSON may hold. */
    values?: number
  }
}

const [COMMA, LIST, OBJECT] = [...',[{'].map((sign) => sign.charCodeAt(0))

/** Each value but the first follows one of these signs. Texts hold some too, but few for their length. */
function hasMoreValues(text: string, most: number): boolean {
  let signs = 0
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if ((code === COMMA || code === LIST || code === OBJECT) && ++signs > most) return true
  }
  return false
}

/** Reads JSON as before, but no large text of millions of empty lists. */
export function readJson(app: FastifyInstance): void {
  const read = app.getDefaultJsonParser('error', 'error')
  app.addContentTypeParser('application/json', { parseAs: 'string' }, (request, text, done) => {
    const most = request.routeOptions.config.values ?? COUNTS.values
    if (text.length > SIZES.json && hasMoreValues(String(text), most))
      return done(new Refusal('too_large', 'That is too large'))
    return read(request, String(text), done)
  })
}
