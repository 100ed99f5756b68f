import { expect, test } from 'vitest'
import { chosenPageColor, DEFAULT_PAGE, DEFAULT_PAGE_DARK, shownPageColor } from './page-color.ts'

test('only the default page colour depends on the theme', () => {
  const half = { ...DEFAULT_PAGE, a: 0.5 }
  const shown = shownPageColor(half, 'dark')
  expect(shown).toEqual({ ...DEFAULT_PAGE_DARK, a: 0.5 })
  expect(chosenPageColor(shown, 'dark')).toEqual(half)
  // In the light theme, this dark grey is a colour like any other.
  expect(chosenPageColor(DEFAULT_PAGE_DARK, 'light')).toEqual(DEFAULT_PAGE_DARK)
})
