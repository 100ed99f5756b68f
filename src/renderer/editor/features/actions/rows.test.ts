/*
 * Checks how actions and plugins are found, ranked and placed, with small fixtures instead of a
 * rendered menu. The search tests mostly go through `actionRows` with the same items, recent ids
 * and clock, so that a different result comes from the query, the history, the options or the
 * locale. Scoring, history and placement are also called directly where exact numbers matter.
 * Plugin rows come from a fake service, and the parameter test feeds the prompt returned by one
 * answer into the next.
 */
import { afterEach, beforeAll, expect, test } from 'vitest'
import { registerCatalogue, setLocale } from '../../../../shared/i18n/index.ts'
import { TR } from '../../../../shared/i18n/tr/index.ts'
import type { ActionItem } from '../../menus/index.ts'
import { createFakePluginService, createTestPluginRef } from '../../plugins/fixture.ts'
import { addRun, type Frecency, frecencyScore, MAX_ACTIONS, MAX_TIMESTAMPS } from './frecency.ts'
import { fuzzyScore, matchScore } from './matching.ts'
import { actionsMenuPlacement, MENU_GAP, MENU_HEIGHT, MENU_WIDTH } from './placement.ts'
import { isPluginNameTyped, pluginRows } from './plugin-rows.ts'
import { answerPrompt, createParameterPrompt, defaultSuggestionIndex } from './prompt.ts'
import { actionRows } from './rows.ts'

const item = (id: string, label: string, section: string, more: Partial<ActionItem> = {}): ActionItem => ({
  id,
  label,
  section,
  ...more,
})

const ITEMS = [
  item('file.export', 'Export…', 'File'),
  item('object.add-auto-layout', 'Add auto layout', 'Object'),
  item('object.remove-auto-layout', 'Remove auto layout', 'Object', { disabled: true }),
  item('object.group', 'Group selection', 'Object'),
  item('view.layout-guides', 'Layout guides', 'View', { checked: true }),
  item('theme.dark', 'Dark', 'Preferences', { checked: false }),
]

const NEVER: Frecency = new Map()
/**
 * The id `gone` belongs to none of the items, so a recent action that no longer exists has to be
 * skipped. The fixed `now` keeps the age of each run the same on every test run.
 */
const rows = (query: string, frecency = NEVER, more = {}) =>
  actionRows(ITEMS, query, ['theme.dark', 'gone', 'file.export'], () => true, {
    frecency,
    now: 1e12,
    ...more,
  })
const labels = (query: string, frecency = NEVER, more = {}) =>
  rows(query, frecency, more).map((row) => row.label)

beforeAll(() => registerCatalogue('tr', TR))
// The locale outlives a test. Without the reset, the tests after the Turkish one would get
// translated labels and sections.
afterEach(() => setLocale('en'))

test('finds commands by parts of words, with typing errors and by synonyms', () => {
  expect(labels('auto lay')).toEqual(['Add auto layout', 'Remove auto layout'])
  // Three letters are too few for the typo rule, so this matches by initials only: "Remove auto
  // layout" has "ral" and drops out.
  expect(labels('aal')).toEqual(['Add auto layout'])
  // The swapped letters are accepted because the rest of the word, "p", matches again after them.
  expect(labels('gruop')).toEqual(['Group selection'])
  // Neither this word nor the Turkish one below occurs in a label, so both need search words
  // beyond the name on the screen.
  expect(labels('flexbox')).toEqual(['Add auto layout'])
  expect(labels('karanlık')).toEqual(['Dark'])
  expect(labels('zzz')).toEqual([])
  // the best match comes first, together with its section
  expect(labels('layout')[0]).toBe('Layout guides')
  // The scores are 1.6 and about 1.02. Most of the gap is the bonus of 0.5 for the whole name.
  expect(matchScore('layout', 'Layout')).toBeGreaterThan(matchScore('layout', 'Add auto layout'))
  // the name that was typed completely comes first, however often the other command is used
  const [whole, other] = ['Rename layers', 'Rename duplicated layers'].map((name) =>
    matchScore('rename layers', name),
  )
  expect(whole! - other!).toBeGreaterThan(0.3)
})

test.each([
  ['Rename duplicated layers', 'Rename layers'],
  // if both match equally well, the command without AI comes first
  ['Rename layers', 'Rename layers'],
])('ranks “%s” and the AI action “%s” by how well they match', (other, own) => {
  const both = [item('ai.rename-layers', own, 'AI'), item('x', other, 'Preferences')]
  // `matchScore` gives "Rename layers" 1.05 and the longer name about 1.03. The typed words match
  // equally well, so only the share of matched words separates them.
  const [first] = actionRows(both, 'rename lay', [], () => true, { frecency: NEVER })
  expect(first!.ai).toBe(other !== own)
})

test('in Turkish, commands are found in both languages, with or without diacritics', () => {
  setLocale('tr')
  const [found] = rows('otomatik yer')
  // The key keeps the English section and the id, so it doesn't change with the language.
  expect(found).toMatchObject({ label: 'Otomatik yerleşim ekle', key: 'Object:object.add-auto-layout' })
  expect(rows('otomatik yerlesim')[0]?.label).toBe(found?.label)
  expect(rows('auto lay')[0]?.label).toBe(found?.label)
})

test('without a query, lists recent actions first and all others by popularity', () => {
  expect(rows('').map((row) => [row.section, row.label])).toEqual([
    ['Recents', 'Dark'],
    ['Recents', 'Export…'],
  ])
  const all = rows('', NEVER, { all: true })
  // The history is empty and "Export…" is the first item in `ITEMS`, so this order comes from
  // neither of them.
  expect(all.map((row) => row.label).slice(0, 3)).toEqual(['Add auto layout', 'Group selection', 'Export…'])
  expect(all.every((row) => row.section === '')).toBe(true)
})

test('ranks actions higher that were used often and recently', () => {
  let history = NEVER
  // Only the 10 runs added last keep their times, while `count` goes on to 12.
  for (let i = 0; i < 12; i++) history = addRun(history, 'Group selection', 1e12 - i)
  expect(history.get('group selection')).toMatchObject({ count: 12 })
  expect(history.get('group selection')?.timestamps).toHaveLength(MAX_TIMESTAMPS)
  expect(labels('o')[0]).not.toBe('Group selection')
  expect(labels('se', history)[0]).toBe('Group selection')
  // Ten fresh runs weigh 1 each and score 10 / 13, about 0.77. After 1e10 ms, about 116 days, they
  // weigh 0.05 each and score 0.5 / 3.5, about 0.14.
  expect(frecencyScore(history, 'Group selection', 1e12)).toBeGreaterThan(
    frecencyScore(history, 'Group selection', 1e12 + 1e10),
  )
  // The last of these runs makes 101 entries, and the one with the oldest latest run is dropped.
  for (let i = 0; i < MAX_ACTIONS; i++) history = addRun(history, `Other ${i}`, 1e12 + 1 + i)
  expect(history.size).toBe(MAX_ACTIONS)
  expect(history.has('group selection')).toBe(false)
})

test('adjacent letters and first letters of words raise the score of a plugin', () => {
  expect(fuzzyScore('Find icons', 'fi')).toBe(7)
  expect(fuzzyScore('Find icons', 'f i')).toBe(7)
  // "f" starts a word (3) and "i" is adjacent (4). The "c" is found inside "icons" after a gap and
  // adds nothing.
  expect(fuzzyScore('Find icons', 'fic')).toBe(7)
  expect(fuzzyScore('Find icons', 'x')).toBe(0)
  expect(fuzzyScore('Find icons', '  ')).toBe(0)
})

test('lists plugins by their source, and finds their commands, too', () => {
  const [icons, fill] = [createTestPluginRef('i', 'Icons'), createTestPluginRef('f', 'Fill', 'development')]
  const service = createFakePluginService(
    {
      development: [{ ref: fill, disabled: 'Too old' }],
      organization: [{ ref: icons, disabled: null }],
      recents: [icons],
    },
    { i: { menu: [{ name: 'Find', menu: [{ name: 'One icon', command: 'one' }] }] } },
  )
  expect(pluginRows(service, '').map((row) => [row.section, row.label, row.disabled])).toEqual([
    ['Recents', 'Icons', null],
    ['Development', 'Fill', 'Too old'],
    ['From your organization', 'Icons', null],
  ])
  // Both rows get 15 for the letters. The shorter label wins by its larger fraction, 1/6 against
  // 1/24.
  expect(pluginRows(service, ' ICON ').map((row) => [row.label, row.command])).toEqual([
    ['Icons', ''],
    ['Icons › Find › One icon', 'one'],
  ])
})

test('asks for the parameters of a plugin one after another', () => {
  const given: unknown[] = []
  const run = {
    parameterInput: async () => ({}),
    submitParameters: (values: object) => void given.push({ ...values }),
    stop() {},
  }
  const defs = [
    { key: 'icon', name: 'Icon' },
    { key: 'size', name: 'Size', optional: true, allowFreeform: true },
  ]
  const first = {
    ...createParameterPrompt(run, createTestPluginRef('i', 'Icons'), defs),
    suggestions: [{ name: 'Star', data: 7 }],
    offeredFor: 'st',
  }
  // Enter takes the first suggestion, unless the suggestions belong to another text
  expect([defaultSuggestionIndex(first, 'st'), defaultSuggestionIndex(first, 'sta')]).toEqual([0, -1])
  // this parameter accepts only suggestions
  expect(answerPrompt(first, undefined, 'star')).toBe(first)
  expect(answerPrompt({ ...first, error: 'Offline' }, first.suggestions[0], '')).toMatchObject({ index: 0 })
  // While suggestions are loading, the typed text is refused. With an empty list and nothing
  // loading, it would be accepted.
  expect(answerPrompt({ ...first, suggestions: [], loading: 'Looking' }, undefined, 'st')).toMatchObject({
    index: 0,
  })
  const second = answerPrompt(first, first.suggestions[0], '')
  expect(second).toMatchObject({ index: 1, suggestions: [] })
  // this parameter accepts any text, and may be left empty
  expect(defaultSuggestionIndex({ ...(second as typeof first), offeredFor: '12' }, '12')).toBe(-1)
  expect(answerPrompt(second as typeof first, undefined, '')).toBe('done')
  // The suggestion's `data` is submitted instead of its name, and the optional parameter left
  // empty is still passed.
  expect(given).toEqual([{ icon: 7, size: '' }])
})

test('places the menu above the toolbar and inside the window', () => {
  const view = { width: 1400, height: 900 }
  const bar = (left: number) => ({ left, top: 840, width: 500, height: 48 }) as DOMRect
  expect(actionsMenuPlacement(bar(450), view)).toEqual({ left: 450, top: 840 - MENU_GAP - MENU_HEIGHT })
  // The toolbar's left edge at 1300 would push the menu out of the window, so it's moved back to
  // 988.
  expect(actionsMenuPlacement(bar(1300), view).left).toBe(1400 - MENU_GAP - MENU_WIDTH)
  expect(actionsMenuPlacement(undefined, view)).toEqual({
    left: 500,
    top: 900 - 60 - MENU_GAP - MENU_HEIGHT,
  })
  // The window is smaller than the menu, so both positions would be negative. The gap at the left
  // and top wins, and the menu overflows at the right and bottom.
  expect(actionsMenuPlacement(undefined, { width: 300, height: 300 })).toEqual({
    left: MENU_GAP,
    top: MENU_GAP,
  })
})

// The name has 9 characters, so a prefix needs at least 5. "exp" is too short, and "export frames"
// is long enough but isn't a prefix.
test.each([
  ['export it', true],
  ['EXPORT I', true],
  ['exp', false],
  ['export frames', false],
])('lists a plugin first if its name is typed: %s', (typed, first) => {
  expect(isPluginNameTyped({ ref: { name: 'Export it' } as never }, typed)).toBe(first)
})
