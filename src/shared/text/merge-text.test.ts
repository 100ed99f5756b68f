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

it('keeps what is being typed in one piece when somebody writes the whole text anew', () => {
  const [old, fresh] = ['Boats leave at noon from the pier', 'We meet by the old lighthouse and walk']
  const typed = 'quickly, every day'
  const withTyped = (count: number) => ({
    characters: `Boats leave ${typed.slice(0, count)}${old.slice(11)}`,
  })
  let now = { characters: fresh }
  for (let i = 0; i < typed.length; i++) now = mergeText(withTyped(i), now, withTyped(i + 1))
  expect(now.characters).toContain('every day')
  expect(now.characters).toHaveLength(fresh.length + typed.length)
})

it('leaves what is typed where it was when others delete the letters before it', () => {
  const merge = (now: string, next: string) =>
    mergeText({ characters: 'some words' }, { characters: now }, { characters: next }).characters
  expect(merge('some wor', 'some words, more')).toBe('some wor, more')
  expect(merge('some ds', 'some woxrds')).toBe('some xds')
})

it('takes in pasted text of any length', () => {
  const pasted = 'many words '.repeat(15_000)
  const merged = mergeText(
    { characters: 'A day' },
    { characters: 'A day!' },
    { characters: `A ${pasted}day` },
  )
  expect(merged.characters).toBe(`A ${pasted}day!`)
})
