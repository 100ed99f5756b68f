import { expect, test } from 'vitest'
import { chosenPageColor, DEFAULT_PAGE, DEFAULT_PAGE_DARK, shownPageColor } from './page-color.ts'

test('the default page follows the theme, and no other colour turns into it', () => {
  const half = { ...DEFAULT_PAGE, a: 0.5 }
  const shown = shownPageColor(half, 'dark')
  expect(shown).toEqual({ ...DEFAULT_PAGE_DARK, a: 0.5 })
  expect(chosenPageColor(shown, 'dark')).toEqual(half)
  // somebody who wants that dark grey on a light screen gets it
  expect(chosenPageColor(DEFAULT_PAGE_DARK, 'light')).toEqual(DEFAULT_PAGE_DARK)
})
