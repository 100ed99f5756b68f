import type { FastifyInstance } from 'fastify'
import { COUNTS, SIZES } from '../../src/shared/cloud/limits.ts'
import { Refusal } from '../refusal.ts'

declare module 'fastify' {
  interface FastifyContextConfig {
    /** Maximum number of values in a large JSON body of this route */
    values?: number
  }
}

const [COMMA, LIST, OBJECT] = [...',[{'].map((sign) => sign.charCodeAt(0))

/**
 * Whether a JSON text contains more than `maxValues` values, estimated by its commas and opening brackets: each value
 * except the first follows one of them. Strings can contain them too, but few in relation to their length.
 */
function hasMoreJsonValues(text: string, maxValues: number): boolean {
  let valueCount = 0
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if ((code === COMMA || code === LIST || code === OBJECT) && ++valueCount > maxValues) return true
  }
  return false
}

/**
 * Refuses large JSON bodies with too many values. A text of a few megabytes could otherwise contain millions of empty
 * lists, which take much more memory.
 */
export function limitJsonBodies(app: FastifyInstance): void {
  const read = app.getDefaultJsonParser('error', 'error')
  app.addContentTypeParser('application/json', { parseAs: 'string' }, (request, text, done) => {
    const most = request.routeOptions.config.values ?? COUNTS.values
    if (text.length > SIZES.json && hasMoreJsonValues(String(text), most))
      return done(new Refusal('too_large', 'That is too large'))
    return read(request, String(text), done)
  })
}
