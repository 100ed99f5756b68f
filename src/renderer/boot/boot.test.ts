import { expect, it } from 'vitest'
import { timeAgo as rounded } from '../design/time.ts'
import { brandTokens } from './dev/tokens.ts'
import { figFileName } from './download.ts'
import { timeAgo } from './time.ts'
import { sameServer, webRoute } from './web.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

it.each([
  [-1, 'just now', 'Just now'],
  [44_999, 'just now', 'Just now'],
  [59_500, '1 minute ago', '1 minute ago'],
  [90_000, '2 minutes ago', '1 minute ago'],
  [22 * HOUR, 'yesterday', '22 hours ago'],
  [36 * HOUR, '2 days ago', '1 day ago'],
  [26 * DAY, 'last month', '26 days ago'],
  [319 * DAY, '11 months ago', '10 months ago'],
  [360 * DAY, 'last year', '1 year ago'],
  [730 * DAY, '2 years ago', '2 years ago'],
])('%i ms ago: %s, in whole units %s', (age, nearest, whole) => {
  expect(rounded(0, age)).toBe(nearest)
  expect(timeAgo(0, age)).toBe(whole)
})

it('makes file names that every system takes', () => {
  expect(figFileName('a/b: c\n"d"')).toBe('a b  c  d.fig')
  expect(figFileName(' :/ ')).toBe('Untitled.fig')
})

it('chooses the web build’s page and knows its server', () => {
  expect(['?editor&file=', '?present&editor&file=x', '?editor&file=x'].map(webRoute)).toEqual([
    'files',
    'present',
    'editor',
  ])
  expect(sameServer('https://a.example/', 'https://a.example')).toBe(true)
  expect(sameServer(null, '')).toBe(false)
})

it('moves the brand’s hues to a new colour and leaves greys, roles and tints alone', () => {
  const base = {
    '--vuzir-color-bg-brand': '#0d99ff',
    '--vuzir-color-bg-brand-tertiary': '#e5f4ff',
    '--vuzir-color-text': '#000000e5',
    '--vuzir-color-bg-danger': '#f24822',
    '--ds-size-row': '32px',
  }
  const moved = brandTokens('#14ae5c', 'light', { light: base, dark: {} })
  expect(Object.keys(moved)).toEqual(['--vuzir-color-bg-brand', '--vuzir-color-bg-brand-tertiary'])
  expect(moved['--vuzir-color-bg-brand']).toBe('#14ae5c')
  expect(brandTokens('#14ae5c', 'dark', { light: base, dark: {} })).toEqual({})
})
