import { oneOf } from '../../src/shared/calls/args.ts'
import { p3ToSrgb, srgbToP3 } from '../../src/shared/design/color.ts'
import { putIn, valueIn } from '../../src/shared/document/fields.ts'
import { mapValue } from '../../src/shared/document/index.ts'
import { type Color, MODEL, type NodeChange } from '../../src/shared/schema/index.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import { command } from './command.ts'

const COLORS: ReadonlySet<string> = new Set(['Color'])
/** Colours of the interface, which no profile changes. */
const OWN_SPACE = 'annotationCategories'

type Profile = 'SRGB' | 'DISPLAY_P3'

/** The same look in the other profile. */
function converted(color: Color, to: Profile): Color {
  const { r, g, b } = color
  // greys are the same in both
  if (r === g && g === b) return color
  const exact = to === 'DISPLAY_P3' ? srgbToP3(r, g, b) : p3ToSrgb(r, g, b)
  return { r: Math.fround(exact.r), g: Math.fround(exact.g), b: Math.fround(exact.b), a: color.a }
}

/**
 * Goes by the records, not by what layers show: an instance has its own changes only, and the copies of library assets
 * lie in this document's profile as well.
 */
function convertColors({ doc }: EngineInstance, { to }: { to: Profile }): void {
  const { root } = doc
  if (!root || (root.get('documentColorProfile') === 'DISPLAY_P3') === (to === 'DISPLAY_P3')) return
  const hook = (_def: string, value: object) => converted(value as Color, to)
  for (const node of [...doc.all()]) {
    const { rec } = node
    const next = mapValue(MODEL, 'NodeChange', rec, COLORS, hook) as NodeChange
    if (next === rec) continue
    const fields: Partial<NodeChange> = {}
    for (const field in next) {
      const value = valueIn(next, field)
      if (value !== valueIn(rec, field) && field !== OWN_SPACE) putIn(fields, field, value)
    }
    doc.assign(node, fields)
  }
  doc.assign(root, { documentColorProfile: to })
}

export const colorProfileCommands: Record<string, Command> = {
  CONVERT_COLORS: {
    ...command('Convert color profile', { to: oneOf('SRGB', 'DISPLAY_P3') }, convertColors),
    copies: true,
  },
}
