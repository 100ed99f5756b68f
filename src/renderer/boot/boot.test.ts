/*
 * Checks helpers for downloads, web addresses and brand colours by calling them directly, without
 * rendering a page.
 */
import { expect, it } from 'vitest'
import { deriveBrandTokens } from './dev/tokens.ts'
import { figFileName } from './download.ts'
import { isSameServer, webPageFor } from './web-version.ts'

// Each forbidden character becomes one space, and spaces at the ends are dropped. A name with
// nothing left becomes "Untitled".
it('creates file names that are valid on every operating system', () => {
  expect(figFileName('a/b: c\n"d"')).toBe('a b  c  d.fig')
  expect(figFileName(' :/ ')).toBe('Untitled.fig')
})

// An empty `file` leads to the file list, and `present` wins over `editor`. A missing server never
// matches, not even an empty address.
it('finds the page for a URL in the web version, and recognises its server', () => {
  expect(['?editor&file=', '?present&editor&file=x', '?editor&file=x'].map(webPageFor)).toEqual([
    'files',
    'present',
    'editor',
  ])
  expect(isSameServer('https://a.example/', 'https://a.example')).toBe(true)
  expect(isSameServer(null, '')).toBe(false)
})

// The result holds only the tokens that change, so an empty dark base gives an empty object.
it('changes the brand’s colours, but no greys and no colours with a meaning', () => {
  const base = {
    '--vuzir-color-bg-brand': '#0d99ff',
    '--vuzir-color-bg-brand-tertiary': '#e5f4ff',
    '--vuzir-color-text': '#000000e5',
    '--vuzir-color-bg-danger': '#f24822',
    '--ds-size-row': '32px',
  }
  const moved = deriveBrandTokens('#14ae5c', 'light', { light: base, dark: {} })
  expect(Object.keys(moved)).toEqual(['--vuzir-color-bg-brand', '--vuzir-color-bg-brand-tertiary'])
  expect(moved['--vuzir-color-bg-brand']).toBe('#14ae5c')
  expect(deriveBrandTokens('#14ae5c', 'dark', { light: base, dark: {} })).toEqual({})
})
