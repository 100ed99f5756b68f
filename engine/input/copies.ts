import type { EngineInstance } from '../instance.ts'

/** Copies and what they were made from. */
interface Copies {
  copies: string[]
  sources: string[]
}

/** The copies made last, by command or by dragging: the next ones go as far again. */
export const lastCopies = new WeakMap<EngineInstance, Copies>()

/** "Card" gives "Card copy", that gives "Card copy 2". */
export function copyName(name = ''): string {
  const [, original, number] = /^(.*) copy(?: (\d+))?$/.exec(name) ?? []
  return original === undefined ? `${name} copy` : `${original} copy ${Number(number ?? 1) + 1}`
}
