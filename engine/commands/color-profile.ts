import { oneOf } from '../../src/shared/calls/arguments.ts'
import { p3ToSrgb, srgbToP3 } from '../../src/shared/design/color.ts'
import { readField, writeField } from '../../src/shared/document/fields.ts'
import { mapNestedValues } from '../../src/shared/document/index.ts'
import { type Color, MODEL, type NodeChange } from '../../src/shared/schema/index.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import { defineCommand } from './command.ts'

const COLOR_TYPES: ReadonlySet<string> = new Set(['Color'])
/**
 * The field with the colours of annotation categories. They belong to the interface and don't depend on the document's
 * colour profile.
 */
const ANNOTATION_COLORS_FIELD = 'annotationCategories'

type Profile = 'SRGB' | 'DISPLAY_P3'

/** Converts a colour to another profile, so that it looks the same. */
function convertColor(color: Color, to: Profile): Color {
  const { r, g, b } = color
  // shades of grey have the same values in both profiles
  if (r === g && g === b) return color
  const exact = to === 'DISPLAY_P3' ? srgbToP3(r, g, b) : p3ToSrgb(r, g, b)
  return { r: Math.fround(exact.r), g: Math.fround(exact.g), b: Math.fround(exact.b), a: color.a }
}

/**
 * Converts all stored colours to another profile. Works on the records and not on the visible layers, so that instances
 * get no new overrides. Copies of library assets are converted too, as they use this document's profile.
 */
function convertDocumentColors({ doc }: EngineInstance, { to }: { to: Profile }): void {
  const { root } = doc
  if (!root || (root.get('documentColorProfile') === 'DISPLAY_P3') === (to === 'DISPLAY_P3')) return
  const hook = (_def: string, value: object) => convertColor(value as Color, to)
  for (const node of [...doc.all()]) {
    const { rec } = node
    const next = mapNestedValues(MODEL, 'NodeChange', rec, COLOR_TYPES, hook) as NodeChange
    if (next === rec) continue
    const fields: Partial<NodeChange> = {}
    for (const field in next) {
      const value = readField(next, field)
      if (value !== readField(rec, field) && field !== ANNOTATION_COLORS_FIELD)
        writeField(fields, field, value)
    }
    doc.setFields(node, fields)
  }
  doc.setFields(root, { documentColorProfile: to })
}

export const colorProfileCommands: Record<string, Command> = {
  CONVERT_COLORS: {
    ...defineCommand('Convert color profile', { to: oneOf('SRGB', 'DISPLAY_P3') }, convertDocumentColors),
    copies: true,
  },
}
