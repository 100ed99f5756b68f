import { expect, test } from 'vitest'
import {
  DEFAULT_DARK_PAGE_COLOR,
  DEFAULT_STORED_PAGE_COLOR,
  pageColorToShow,
  pageColorToStore,
} from './page-color.ts'

test('only the default page colour depends on the theme', () => {
  const half = { ...DEFAULT_STORED_PAGE_COLOR, a: 0.5 }
  const shown = pageColorToShow(half, 'dark')
  expect(shown).toEqual({ ...DEFAULT_DARK_PAGE_COLOR, a: 0.5 })
  expect(pageColorToStore(shown, 'dark')).toEqual(half)
  // In the light theme, this dark grey is a colour like any other.
  expect(pageColorToStore(DEFAULT_DARK_PAGE_COLOR, 'light')).toEqual(DEFAULT_DARK_PAGE_COLOR)
})
