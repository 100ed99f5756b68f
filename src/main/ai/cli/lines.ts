import { isObject } from '../../../shared/json.ts'
import { WholeLines } from '../../whole-lines.ts'
import type { Line } from './spec.ts'

/** Takes a program's output apart, however it was cut: an object on each line, and whatever else it says. */
export class LineSplitter {
  readonly #lines = new WholeLines()

  /** The objects that have become whole. */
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
