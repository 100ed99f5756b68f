import { afterEach, beforeEach, expect, test } from 'vitest'
import { conflictsOf, keysOf, withDefaultKeys, withKeyBinding } from './bindings.ts'
import { opacityForDigit } from './opacity-keys.ts'
import { COMMANDS, registerCommands } from './registry.ts'

const ids = ['object.group', 'object.send-to-back', 'edit.pick-color', 'tool.eyedropper', 'tool.frame']
let forget = () => {}
beforeEach(() => {
  forget = registerCommands(ids.map((id) => ({ id, label: id, run: () => {} })))
})
afterEach(() => forget())

const G = { code: 'KeyG', mod: true } as const
const F = { code: 'KeyF' } as const

test('a combo is taken only when asked to, and the other command keeps its others', () => {
  expect(conflictsOf(F, 'object.group', {})).toEqual([{ id: 'tool.frame', label: 'tool.frame' }])
  const beside = withKeyBinding({}, 'object.group', F)
  expect(keysOf('tool.frame', beside)).toEqual([F, { code: 'KeyA' }])
  const taken = withKeyBinding({}, 'object.group', F, true)
  expect(taken).toEqual({ 'tool.frame': [{ code: 'KeyA' }], 'object.group': [F] })
  expect(keysOf('object.group', withDefaultKeys(taken, 'object.group'))[0]).toMatchObject(G)
})

test('commands that share their keys change together, and none is a choice of its own', () => {
  const without = withKeyBinding({}, 'edit.pick-color', null)
  expect(without).toEqual({ 'edit.pick-color': [], 'tool.eyedropper': [] })
  expect(keysOf('edit.pick-color', without)).toEqual([])
  // its own other half isn't in the way
  expect(conflictsOf({ code: 'KeyI' }, 'tool.eyedropper', {})).toEqual([])
})

test('what the window keeps can’t be bound', () => {
  const close = { code: 'KeyW', mod: true } as const
  expect(conflictsOf(close, 'object.group', {})).toEqual([{ label: 'Close tab' }])
  expect(() => withKeyBinding({}, 'object.group', close, true)).toThrow('is kept for Close tab')
})

test('a command that comes later takes the former’s place, and gives it back', () => {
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
])('the digits %s give the opacities %j', (typed, opacities) => {
  let buffer: Parameters<typeof opacityForDigit>[0] = null
  let time = 0
  const seen: number[] = []
  for (const digit of typed) {
    time += digit === ' ' ? 1000 : 100
    if (digit === ' ') continue
    const next = opacityForDigit(buffer, Number(digit), time)
    buffer = next.buffer
    seen.push(Math.round(next.opacity * 100))
  }
  expect(seen).toEqual(opacities)
})
