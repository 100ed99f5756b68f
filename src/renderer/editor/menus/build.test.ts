/*
 * Checks that `build` turns specs into entries and that `withoutDisabled` then leaves only what
 * should be visible. The commands are registered anew for each test, and the function that
 * `registerCommands` returns is called afterwards. Most expectations are one-line texts written by
 * `line`, so a wrong order or a stray separator shows up directly.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { MenuEntry } from '../../design/index.ts'
import { registerCommands } from '../commands/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { build, kept, type MenuSpec, withoutDisabled } from './build.ts'

/**
 * The id doubles as the label, and `on` fixes whether the command is enabled for the whole test.
 */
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

const editor = (exportBlocked = false) =>
  ({
    engine: {},
    store: { selection: { refs: ['1:2'] } },
    ui: { get: () => ({ exportBlocked }) },
  }) as unknown as EditorController

/** A menu in one line: ids, "-", and submenus in brackets. */
const line = (entries: readonly MenuEntry[]): string =>
  entries
    .map((entry) => {
      // Entries without an id are written like separators, so the text can't tell the two apart.
      if (entry === '-' || !('id' in entry)) return '-'
      return entry.items ? `[${line(entry.items)}]` : entry.id
    })
    .join(' ')

const pruned = (specs: readonly MenuSpec[], exportBlocked = false) => {
  const ed = editor(exportBlocked)
  return line(withoutDisabled(ed, build(ed, specs, 'x.')))
}

// `later.thing` isn't registered, so `build` already omits it, and the submenu "Later" goes too
// because it ends up empty. `d.off` is registered but disabled, so it gets as far as
// `withoutDisabled`.
test.each<[string, MenuSpec[], string]>([
  [
    'separators around what is gone',
    ['-', 'd.off', '-', 'a.on', '-', 'd.off', '-', 'b.on', '-'],
    'a.on - b.on',
  ],
  ['a submenu of nothing that applies', ['a.on', { label: 'More', items: ['d.off', '-'] }], 'a.on'],
  ['separators in submenus', [{ label: 'More', items: ['d.off', '-', 'a.on', '-'] }], '[a.on]'],
  ['what no feature brings', ['a.on', 'later.thing', { label: 'Later', items: ['later.thing'] }], 'a.on'],
  ['but not what people look for', ['vector.outline-stroke', 'd.off'], 'vector.outline-stroke'],
])('drops %s', (_what, specs, menu) => {
  expect(pruned(specs)).toBe(menu)
})

// `d.off` survives only inside the submenu marked by `kept`, whose items aren't examined. The
// disabled copy command appears only in the last case, where a layer is selected and exporting is
// blocked.
test('a kept submenu stays whole, and copies stay visible where exporting is forbidden', () => {
  const whole: MenuSpec = (ed) => kept({ id: 'submenu:w', label: 'W', items: build(ed, ['d.off'], 'w.') })
  expect(pruned([whole])).toBe('[d.off]')
  expect(pruned(['edit.copy-as-png'])).toBe('')
  expect(pruned(['edit.copy-as-png'], true)).toBe('edit.copy-as-png')
})

test('check marks show where a menu asks for them', () => {
  const checks = (shown: boolean) => build(editor(), ['c.checked'], 'x.', shown)[0]
  expect(checks(true)).toMatchObject({ checked: true })
  expect(checks(false)).not.toHaveProperty('checked')
})
