/*
 * Checks the functions behind the code, layer and link panels by calling them with literal inputs
 * and comparing the data they return. Nothing is rendered and no test changes shared state, so the
 * order of the tests doesn't matter. The menu test also passes the ids of the built entries back
 * to the function that resolves clicks, because both must agree on the prefix before the first
 * colon.
 */
import { expect, test } from 'vitest'
import { DEFAULT_UNITS } from '../units.ts'
import {
  type CodeChoice,
  codeMenuEntries,
  nearestNativeScale,
  normalizeCssScale,
  resolveCodeMenuChoice,
  splitDeclaration,
  visibleLines,
} from './code.ts'
import { filterPagesByName, selectionAfterClick } from './layers.ts'
import { linkNameFromUrl, linkSiteOf, validateLinkEdit, validateNewLink } from './links.ts'

test('shows the first lines of a long section until it is expanded', () => {
  const section = (count: number) => ({
    name: 'Layout',
    language: 'css' as const,
    lines: Array.from({ length: count }, () => ({ code: 'a', indent: 0 })),
    collapseAfterIndex: 20,
  })
  expect(visibleLines(section(30), false)).toMatchObject({ lines: { length: 20 }, hidden: 10 })
  expect(visibleLines(section(30), true).hidden).toBe(0)
  // With exactly 20 lines, the slice up to index 20 already holds everything, so nothing counts as
  // hidden.
  expect(visibleLines(section(20), false).hidden).toBe(0)
})

test('separates properties, values and variables', () => {
  expect(splitDeclaration('color: var(--brand, #000);', 'css')).toEqual({
    property: 'color: ',
    value: [{ text: 'var(' }, { text: '--brand', variable: true }, { text: ', #000)' }],
    end: ';',
  })
  // This comment contains ": " too, so it would be split like a declaration if comments weren't
  // excluded first.
  expect(splitDeclaration('/* Style: Heading */', 'css').property).toBe('')
  expect(splitDeclaration('', 'css').value).toEqual([{ text: ' ' }])
  expect(splitDeclaration('frame(width: 10)', 'swift').property).toBe('')
})

test('the menu lists languages, those of plugins, and the units of the chosen language', () => {
  const react = (pluginId: string, pluginName: string) => ({
    pluginId,
    pluginName,
    label: 'React',
    value: 'react',
  })
  // Both plugins have the same label and value. Only the plugin's id keeps their entries apart
  // ("1/react" and "2/react"), and the shared label makes the menu add the plugin's name.
  const plugins = [react('1', 'Alpha'), react('2', 'Beta')]
  const choice: CodeChoice = { language: 'css', units: DEFAULT_UNITS, plugins, plugin: plugins[1]! }
  const labels = codeMenuEntries(choice).map((entry) =>
    entry === '-' ? '-' : 'header' in entry ? entry.header : `${entry.label}${entry.checked ? ' ✓' : ''}`,
  )
  expect(labels).toEqual([
    ...['CSS', 'iOS', 'Android', '-', 'Plugins', 'React (Alpha)', 'React (Beta) ✓'],
    ...['-', 'Settings', 'px ✓', 'rem', 'Set unit scale…'],
  ])
  // Entries with a submenu are skipped, since their ids have no colon and resolve to null.
  for (const entry of codeMenuEntries(choice))
    if (entry !== '-' && 'id' in entry && !entry.items)
      expect(resolveCodeMenuChoice(entry.id, choice)).not.toBeNull()
  expect(resolveCodeMenuChoice('unit:rem', choice)).toMatchObject({
    units: { unit: { css: 'rem', swiftui: 'pt' } },
  })
  expect(resolveCodeMenuChoice('plugin:1/react', { ...choice, plugins: [] })).toEqual({ plugin: null })
  // 0.004 rounds to 0 and is raised to the minimum of 0.1, while 16.257 becomes 1626 / 100.
  expect([0.004, 16.257].map(normalizeCssScale)).toEqual([0.1, 16.26])
  // The difference of 0.0000001 is within the tolerance of 1e-6. 7 matches no entry, so the result
  // is 1.
  expect([2.0000001, 7].map(nearestNativeScale)).toEqual([2, 1])
})

test('selects layers by clicks, and finds pages by a part of their name', () => {
  expect(selectionAfterClick(['a', 'b'], 'a', true)).toEqual(['b'])
  expect(selectionAfterClick(['a'], 'c', true)).toEqual(['a', 'c'])
  expect(filterPagesByName([{ name: 'Homepage' }, { name: 'Icons' }], ' HOME ')).toHaveLength(1)
})

test('accepts only web addresses as links', () => {
  const own = [{ url: 'https://example.com/a' }]
  for (const text of [
    'javascript:alert(1)',
    'example.com',
    'https://a b',
    'file:///etc/hosts',
    `https://a.b/${'x'.repeat(3000)}`,
  ])
    expect(validateNewLink(text, own), text).toEqual({ refused: 'Enter a link that starts with https://' })
  expect(validateNewLink(' https://example.com/b ', own)).toEqual({ url: 'https://example.com/b' })
  expect(validateNewLink('https://example.com/a', own)).toHaveProperty(
    'refused',
    'This link has already been added.',
  )
  // The new URL isn't among the ten stored ones, so the refusal comes from the limit and not from
  // the check for duplicates.
  expect(validateNewLink('https://example.com/z', Array(10).fill(own[0]))).toHaveProperty('refused')
  const record = { name: 'A', url: own[0]!.url }
  // A name of spaces is trimmed to an empty one, which differs from "A" and is saved. The
  // unchanged URL is left out of the patch.
  expect(validateLinkEdit(record, { name: ' ', link: record.url })).toEqual({ patch: { name: '' } })
  expect(validateLinkEdit(record, { name: 'A', link: record.url })).toEqual({ patch: null })
})

// "notgithub.com" ends with "github.com", but a subdomain needs a dot before the domain. "nothing"
// can't be parsed as a URL and gets the general kind.
test.each([
  ['https://github.com/a/b', 'github'],
  ['https://a.github.io', 'github'],
  ['https://notgithub.com', 'link'],
  ['https://team.atlassian.net/browse/AB-1', 'jira'],
  ['https://storybook.example.com', 'storybook'],
  ['nothing', 'link'],
])('%s is a link to %s', (url, site) => {
  expect(linkSiteOf(url)).toBe(site)
})

test('names a link without a title after its URL', () => {
  expect(linkNameFromUrl('https://www.example.com/docs/Big%20button?x=1')).toBe('Big button · example.com')
  // %E0 alone is an incomplete UTF-8 sequence, so decoding throws and the name keeps the raw text.
  expect(linkNameFromUrl('https://example.com/%E0')).toBe('%E0 · example.com')
  expect(linkNameFromUrl('https://example.com/')).toBe('example.com')
})
