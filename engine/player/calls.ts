import type { Calls } from '../calls/table.ts'
import { type Options, playerOf } from './player.ts'
import { report } from './report.ts'

const SCALES = new Set(['ACTUAL', 'FIT', 'FIT_WIDTH', 'FILL', 'RESPONSIVE'])
const HOSTS = new Set(['mac', 'windows', 'linux', 'other'])
const FLAGS = new Set([
  'websiteBehaviours',
  'responsive',
  'hints',
  'shortcuts',
  'deviceFrame',
  'ignoreDevice',
])
const numbers = (value: unknown, count: number): value is number[] =>
  Array.isArray(value) && value.length === count && value.every(Number.isFinite)

/** What isn't known, or makes no sense, changes nothing. */
function isOption(name: string, value: unknown): boolean {
  if (FLAGS.has(name)) return typeof value === 'boolean'
  switch (name) {
    case 'scale':
      return value === null || SCALES.has(value as string)
    case 'host':
      return HOSTS.has(value as string)
    case 'baseScroll':
      return value === null || numbers(value, 2)
    case 'around':
      return numbers(value, 4)
    case 'windowTop':
      return Number.isFinite(value)
    case 'bars': {
      const { top, bottom, under } = (value ?? {}) as Record<string, unknown>
      return numbers([top, bottom], 2) && typeof under === 'boolean'
    }
  }
  return false
}

export const presentCalls = {
  presentStart: (it, options) => playerOf(it).start(options ?? {}),
  presentStop: (it) => playerOf(it).stop(),
  presentState: (it, options) => report(playerOf(it), !!options?.peek),
  presentSetOptions(it, options) {
    const player = playerOf(it)
    const known = Object.entries(options).filter(([name, value]) => isOption(name, value))
    Object.assign(player.options, Object.fromEntries(known) as Partial<Options>)
    if (known.length) player.run?.changed()
  },
  presentKey: () => false,
  presentPointer() {},
  presentCursor: () => 'default',
  presentWheel: () => false,
  presentText: () => '',
  presentSave: () => null,
  presentRestore: () => 0,
  presentMedia: () => [],
} satisfies Calls
