import { expect, test } from 'vitest'
import { dividerName, dividerTitle, isDividerName } from './page-names.ts'

test('page names that begin with dashes are dividers, with or without a title', () => {
  expect(['---', ' ------ ', '--', 'a---', ''].map(isDividerName)).toEqual([true, true, false, false, false])
  for (const title of ['Later', 'A --- b', '---']) expect(dividerTitle(dividerName(title))).toBe(title)
  expect(dividerTitle('---')).toBeNull()
  expect(isDividerName(dividerName(' '))).toBe(true)
})
