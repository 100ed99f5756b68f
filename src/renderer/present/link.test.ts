/*
 * Checks with a fake tab and a stubbed `fetch` that `openInNewTab` loads the address only once the
 * server has answered.
 */
import { expect, test, vi } from 'vitest'
import { openInNewTab } from './link.ts'

test('the new tab is closed again if its page can’t be loaded', async () => {
  const opened = { close: vi.fn(), closed: false, opener: {}, location: { href: '' } }
  vi.stubGlobal('window', { open: () => opened })
  vi.stubGlobal('location', { pathname: '/' })
  vi.stubGlobal('fetch', async () => Promise.reject(new TypeError('Failed to fetch')))
  await expect(openInNewTab(async () => '/?present')).rejects.toMatchObject({ code: 'offline' })
  // The address was found, but it is assigned only after the server check, so the tab is still
  // empty.
  expect(opened).toMatchObject({ location: { href: '' } })
  expect(opened.close).toHaveBeenCalled()
  vi.stubGlobal('fetch', async () => new Response())
  await openInNewTab(async () => '/?present')
  expect(opened).toMatchObject({ opener: null, location: { href: '/?present' } })
})
