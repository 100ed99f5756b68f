import { expect, it } from 'vitest'
import { mergeText } from './merge-text.ts'

it('keeps words whole that two people type at one place, a letter at a time, before they hear of each other', () => {
  const merge = (base: string, now: string, next: string) =>
    mergeText({ characters: base }, { characters: now }, { characters: next }).characters
  let all = 'A  day'
  for (let i = 0; i < 4; i++)
    for (const word of ['good', 'rare'])
      all = merge(`A ${word.slice(0, i)} day`, all, `A ${word.slice(0, i + 1)} day`)
  expect(all).toBe('A raregood day')
})
