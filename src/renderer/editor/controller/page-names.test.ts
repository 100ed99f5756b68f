/*
 * Checks that divider names need at least three leading dashes, and that titles survive being
 * written and read back.
 */
import { expect, test } from 'vitest'
import { dividerName, dividerTitle, isUntitledDividerName } from './page-names.ts'

test('page names that begin with dashes are dividers, with or without a title', () => {
  expect(['---', ' ------ ', '--', 'a---', ''].map(isUntitledDividerName)).toEqual([
    true,
    true,
    false,
    false,
    false,
  ])
  // The title '---' gives '--- ---', which the space keeps from counting as untitled.
  for (const title of ['Later', 'A --- b', '---']) expect(dividerTitle(dividerName(title))).toBe(title)
  expect(dividerTitle('---')).toBeNull()
  expect(isUntitledDividerName(dividerName(' '))).toBe(true)
})
