/*
 * Covers the toasts and window order of `PluginUiStore`, and the functions that put a policy or
 * theme into a page's HTML. The toast test moves fake time across the store's two delays. The HTML
 * tests compare whole strings, so they also fix where the additions are placed.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { addContentSecurityPolicy, addThemeToPage } from './plugin-page.ts'
import { PluginUiStore, type PluginWindow, RUNNING_DELAY_MS, RUNNING_DONE_MS } from './ui-store.ts'

afterEach(() => vi.useRealTimers())

test('a toast shows a running plugin, unless it finishes quickly', () => {
  vi.useFakeTimers()
  const ui = new PluginUiStore()
  const states = () => ui.get().running.map(({ runId, state }) => `${runId} ${state}`)
  ui.setRunningToast('quick', 'A', true)
  ui.setRunningToast('slow', 'B', true)
  ui.setRunningToast('window', 'C', true)
  // One millisecond before the delay ends no toast is visible yet, so finishing now only cancels
  // the timer of `quick`.
  vi.advanceTimersByTime(RUNNING_DELAY_MS - 1)
  ui.setRunningToast('quick', 'A', false, true)
  vi.advanceTimersByTime(1)
  expect(states()).toEqual(['slow running', 'window running'])
  // Without `showsDone` the toast disappears at once, so only `slow` passes through the `done`
  // state.
  ui.setRunningToast('window', 'C', false)
  ui.setRunningToast('slow', 'B', false, true)
  expect(states()).toEqual(['slow done'])
  vi.advanceTimersByTime(RUNNING_DONE_MS)
  expect(states()).toEqual([])
})

test('a window that changes comes to the front', () => {
  const ui = new PluginUiStore()
  for (const runId of ['a', 'b']) ui.putWindow({ runId, visible: true } as PluginWindow)
  // Each patch puts the window back at the end of the list, even one that hides it. The patch for
  // `c` is ignored because no such window exists.
  ui.patchWindow('a', { visible: false })
  ui.patchWindow('c', { visible: false })
  expect(ui.get().windows).toEqual([
    { runId: 'b', visible: true },
    { runId: 'a', visible: false },
  ])
  ui.removeWindow('b')
  expect(ui.get().windows).toHaveLength(1)
})

const META = '<meta http-equiv="Content-Security-Policy" content="a &quot;b&quot;">'
// A doctype counts only at the very start. In the third case it follows a script, so the policy
// goes before everything.
test.each([
  ['<!DOCTYPE html>\n<html>', `<!DOCTYPE html>${META}\n<html>`],
  ['<!--<head>--><script></script><head>', `${META}<!--<head>--><script></script><head>`],
  ['<!--><script></script><!doctype html>', `${META}<!--><script></script><!doctype html>`],
])('the policy comes before all content of %s', (html, policed) =>
  expect(addContentSecurityPolicy(html, 'a "b"')).toBe(policed),
)

const STYLE = '<style id="vuzir-style">:root { --vuzir-color-bg: #fff; }</style>'
// The three cases are a page without an `html` tag, which gets wrapped, a tag without a class, and
// a tag whose single-quoted classes are kept and requoted.
test.each([
  [
    '<!doctype html><p>',
    `<!doctype html><html class="vuzir-dark"><head>${STYLE}</head><body><p></body></html>`,
  ],
  ['<html lang="en"><p>', `<html lang="en" class="vuzir-dark">${STYLE}<p>`],
  ["<html class='a b'>", `<html class="a b vuzir-dark">${STYLE}`],
])('%s gets the theme', (html, themed) =>
  expect(addThemeToPage(html, { dark: true, colors: { '--vuzir-color-bg': '#fff' } })).toBe(themed),
)
