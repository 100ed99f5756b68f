import { isObject } from '../../../shared/json.ts'
import { BoundedLineSplitter } from '../../bounded-line-splitter.ts'
import type { Line } from './spec.ts'

/**
 * Parses the output of a program that writes one JSON object per line. The output may arrive in chunks of any size.
 * Lines that aren't JSON objects are ignored.
 */
export class JsonLineParser {
  readonly #lines = new BoundedLineSplitter()

  /** Adds a chunk of output and returns the objects that it completes. */
  push(chunk: string): Line[] {
    return this.#lines.push(chunk).flatMap((line) => {
      const text = line.trim()
      if (!text.startsWith('{')) return []
      try {
        const value: unknown = JSON.parse(text)
        return isObject(value) ? [value] : []
      } catch {
        return []
      }
    })
  }
}
