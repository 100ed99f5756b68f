import { deepEqual } from '../../src/shared/document/index.ts'
import { findDifference } from '../../src/shared/text/edit-text.ts'
import type { Paragraph } from './paragraphs.ts'
import type { TextBlock } from './text-block.ts'
import type { TextSpec } from './text-spec.ts'

/**
 * Finds paragraphs that an edit didn't change. They keep their glyphs and lines, which makes editing long texts fast.
 */
export class UnchangedParagraphs {
  readonly #old: TextBlock
  readonly #edit: { from: number; to: number; end: number }
  readonly #sameType: boolean
  /** Index of the old paragraph at which the next search starts. Paragraphs must be searched in order. */
  #next = 0
  #run = 0

  constructor(
    old: TextBlock,
    private readonly spec: TextSpec,
  ) {
    this.#old = old
    this.#sameType =
      old.paragraphs.length > 1 &&
      old.spec.wrap === spec.wrap &&
      old.spec.paragraphIndent === spec.paragraphIndent &&
      deepEqual(old.spec.styles, spec.styles)
    this.#edit = this.#sameType
      ? findDifference(old.spec.characters, spec.characters)
      : { from: 0, to: 0, end: 0 }
  }

  /**
   * Finds the paragraph with these characters in the old layout and moves it to its new position. Returns null if its
   * text, style or settings changed.
   */
  find(from: number, to: number, firstRun: number, paragraphIndex: number): Paragraph | null {
    const edit = this.#edit
    if (!this.#sameType || (to > edit.from && from < edit.end)) return null
    const shift = to <= edit.from ? 0 : edit.end - edit.to
    const { paragraphs, spec } = this.#old
    while (this.#next < paragraphs.length && paragraphs[this.#next].from < from - shift) this.#next++
    const old = paragraphs[this.#next]
    if (old?.from !== from - shift || old.to !== to - shift) return null
    if (!deepEqual(spec.paragraphs[this.#next], this.spec.paragraphs[paragraphIndex])) return null
    if (!this.#hasSameRuns(old, shift, firstRun)) return null
    if (!shift) return { ...old }
    const pieces = old.pieces.map((piece) => ({ ...piece, from: piece.from + shift, to: piece.to + shift }))
    return { ...old, from, to, pieces }
  }

  #hasSameRuns({ from, to }: Paragraph, shift: number, firstRun: number): boolean {
    const [was, is] = [this.#old.spec.runs, this.spec.runs]
    while (this.#run + 1 < was.length && was[this.#run + 1].from <= from) this.#run++
    for (let a = this.#run, b = firstRun; was[a].style === is[b].style; a++, b++) {
      const end = Math.min(to, was[a + 1]?.from ?? to)
      if (end + shift !== Math.min(to + shift, is[b + 1]?.from ?? to + shift)) return false
      if (end === to) return true
    }
    return false
  }
}
