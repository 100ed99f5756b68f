/*
 * Checks how menu descriptions become entries and how entries that don't apply are pruned. Six
 * commands are registered before each test, three of them disabled. `pruned` runs `buildMenu` and
 * then `removeDisabledEntries` with the same stub editor, and `line` turns the result into text
 * that a test can compare at once.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { MenuEntry } from '../../design/index.ts'
import { registerCommands } from '../commands/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { alwaysShowAll, buildMenu, type MenuSpec, removeDisabledEntries } from './build-menu.ts'

const command = (id: string, on = true) => ({ id, label: id, run: () => {}, enabled: () => on })
let forget = () => {}
beforeEach(() => {
  forget = registerCommands([
    command('a.on'),
    command('b.on'),
    { ...command('c.checked'), checked: () => true },
    command('d.off', false),
    command('vector.outline-stroke', false),
    command('edit.copy-as-png', false),
  ])
})
afterEach(() => forget())

/**
 * The stub selects one layer because `removeDisabledEntries` considers blocked exports only if the
 * selection isn't empty. With that settled, `exportBlocked` is the only thing that varies.
 */
const editor = (exportBlocked = false) =>
  ({
    engine: {},
    store: { selection: { refs: ['1:2'] } },
    ui: { get: () => ({ exportBlocked }) },
  }) as unknown as EditorController

/** Writes a menu as a line of text: ids, "-" for separators, and submenus in brackets. */
const line = (entries: readonly MenuEntry[]): string =>
  entries
    .map((entry) => {
      if (entry === '-' || !('id' in entry)) return '-'
      return entry.items ? `[${line(entry.items)}]` : entry.id
    })
    .join(' ')

const pruned = (specs: readonly MenuSpec[], exportBlocked = false) => {
  const ed = editor(exportBlocked)
  return line(removeDisabledEntries(ed, buildMenu(ed, specs, 'x.')))
}

// In the first case, the leading separator is skipped because nothing precedes it, the second of
// the two around the middle `d.off` is skipped because it would follow another, and the last one
// is popped at the end.
test.each<[string, MenuSpec[], string]>([
  [
    'separators next to removed entries',
    ['-', 'd.off', '-', 'a.on', '-', 'd.off', '-', 'b.on', '-'],
    'a.on - b.on',
  ],
  ['submenus in which nothing applies', ['a.on', { label: 'More', items: ['d.off', '-'] }], 'a.on'],
  ['separators in submenus', [{ label: 'More', items: ['d.off', '-', 'a.on', '-'] }], '[a.on]'],
  [
    'commands that no feature provides',
    ['a.on', 'later.thing', { label: 'Later', items: ['later.thing'] }],
    'a.on',
  ],
  ['no command that users look for', ['vector.outline-stroke', 'd.off'], 'vector.outline-stroke'],
])('drops %s', (_what, specs, menu) => {
  expect(pruned(specs)).toBe(menu)
})

test('keeps marked submenus complete, and shows copy commands where exporting is forbidden', () => {
  // The function returns the marked object itself. `buildMenu` passes it on without copying it,
  // which matters because the mark belongs to that object.
  const whole: MenuSpec = (ed) =>
    alwaysShowAll({ id: 'submenu:w', label: 'W', items: buildMenu(ed, ['d.off'], 'w.') })
  expect(pruned([whole])).toBe('[d.off]')
  expect(pruned(['edit.copy-as-png'])).toBe('')
  expect(pruned(['edit.copy-as-png'], true)).toBe('edit.copy-as-png')
})

test('shows check marks only if the menu requests them', () => {
  // This looks at the output of `buildMenu` alone. Without check marks, the `checked` property
  // must be absent, not merely false.
  const checks = (shown: boolean) => buildMenu(editor(), ['c.checked'], 'x.', shown)[0]
  expect(checks(true)).toMatchObject({ checked: true })
  expect(checks(false)).not.toHaveProperty('checked')
})
