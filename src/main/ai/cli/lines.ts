import { isObject } from '../../../shared/json.ts'
import type { Line } from './spec.ts'

/** Takes a program's output apart, however it was cut: an object on each line, and whatever else it says. */
export class LineSplitter {
  #rest = ''

  /** The objects that have become whole. */
  push(chunk: string): Line[] {
    const lines = (this.#rest + chunk).split('\n')
    this.#rest = lines.pop() ?? ''
    return lines.flatMap((line) => {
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
