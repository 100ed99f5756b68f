/*
 * Checks how custom shortcuts are layered over the defaults, how commands replace each other in
 * the registry, and how typed digits become opacities. Bindings are plain values that
 * `changeShortcut` returns anew, so `{}` stands for a user without custom shortcuts.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { changeShortcut, findShortcutConflicts, restoreDefaultShortcuts, shortcutsOf } from './bindings.ts'
import { opacityFromDigits } from './opacity-keys.ts'
import { COMMANDS, registerCommands } from './registry.ts'

const ids = ['object.group', 'object.send-to-back', 'edit.pick-color', 'tool.eyedropper', 'tool.frame']
let forget = () => {}
beforeEach(() => {
  // These commands have no `keys`, so their defaults come from the table by id. The registry is
  // shared by the tests, hence the removal after each one.
  forget = registerCommands(ids.map((id) => ({ id, label: id, run: () => {} })))
})
afterEach(() => forget())

const G = { code: 'KeyG', mod: true } as const
const F = { code: 'KeyF' } as const

test('takes a shortcut from another command only on request, and leaves it its others', () => {
  expect(findShortcutConflicts(F, 'object.group', {})).toEqual([{ id: 'tool.frame', label: 'tool.frame' }])
  // Without the last argument, both commands have F: the other one gets no entry and keeps its
  // defaults.
  const beside = changeShortcut({}, 'object.group', F)
  expect(shortcutsOf('tool.frame', beside)).toEqual([F, { code: 'KeyA' }])
  const taken = changeShortcut({}, 'object.group', F, true)
  expect(taken).toEqual({ 'tool.frame': [{ code: 'KeyA' }], 'object.group': [F] })
  // Restoring deletes the command's entry, so the table's shortcuts apply again.
  expect(shortcutsOf('object.group', restoreDefaultShortcuts(taken, 'object.group'))[0]).toMatchObject(G)
})

test('changes commands together that share their shortcuts, and allows a command without any', () => {
  const without = changeShortcut({}, 'edit.pick-color', null)
  // An empty list is still a custom binding and hides the defaults; a missing entry wouldn't.
  expect(without).toEqual({ 'edit.pick-color': [], 'tool.eyedropper': [] })
  expect(shortcutsOf('edit.pick-color', without)).toEqual([])
  // The other command with the same shortcut isn't a conflict.
  expect(findShortcutConflicts({ code: 'KeyI' }, 'tool.eyedropper', {})).toEqual([])
})

test('rejects shortcuts that the window needs itself', () => {
  const close = { code: 'KeyW', mod: true } as const
  expect(findShortcutConflicts(close, 'object.group', {})).toEqual([{ label: 'Close tab' }])
  // Even `true` can't take a reserved shortcut, since its conflict has no command id.
  expect(() => changeShortcut({}, 'object.group', close, true)).toThrow('is kept for Close tab')
})

test('replaces a command until the later one is removed', () => {
  const before = COMMANDS.length
  const off = registerCommands([{ id: 'object.group', label: 'Better', run: () => {} }])
  expect(COMMANDS.length).toBe(before)
  expect(COMMANDS.find(({ id }) => id === 'object.group')?.label).toBe('Better')
  off()
  expect(COMMANDS.some(({ id }) => id === 'object.group')).toBe(true)
})

test.each([
  ['5', [50]],
  ['0', [100]],
  ['00', [100, 0]],
  ['45', [40, 45]],
  ['100', [10, 10, 100]],
  ['5 5', [50, 50]],
])('converts the digits %s to the opacities %j', (typed, opacities) => {
  let buffer: Parameters<typeof opacityFromDigits>[0] = null
  let time = 0
  const seen: number[] = []
  for (const digit of typed) {
    // Digits follow each other after 100 ms and join into one number. A space only adds a pause of
    // 1000 ms, so "5 5" gives 50 twice, not 55.
    time += digit === ' ' ? 1000 : 100
    if (digit === ' ') continue
    const next = opacityFromDigits(buffer, Number(digit), time)
    buffer = next.buffer
    seen.push(Math.round(next.opacity * 100))
  }
  expect(seen).toEqual(opacities)
})
