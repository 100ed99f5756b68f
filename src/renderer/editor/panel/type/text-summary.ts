import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import type { FontInfo, NodeRecord } from '../../../../../engine/index.ts'
import { type ChangeInfo, MIXED, type Mixed } from '../../../../shared/design/interaction.ts'
import { mergeStyleSummaries, type StyleSummary } from '../../../../shared/text/styles.ts'
import { useEditor } from '../../controller/hooks.ts'
import { fonts } from '../../fonts/index.ts'
import { idsOf } from '../mixed.ts'
import { featureStatesByKey } from './font-features.ts'
import { type CharacterFormatting, distinctFormattings } from './text-runs.ts'

export type TextSummary = StyleSummary

/** Properties that all tabs of the type settings have in common. */
export interface TypeTabProps {
  nodes: readonly NodeRecord[]
  summary: TextSummary | null
  info: FontInfo | null
}

const axisTagName = (tag: number) =>
  String.fromCharCode(tag >>> 24, (tag >>> 16) & 255, (tag >>> 8) & 255, tag & 255)
/** Converts the four-letter tag of a font's axis to the number that documents store. */
export const axisTagNumber = (tag: string): number =>
  [...tag].reduce((number, letter) => (number * 256 + letter.charCodeAt(0)) >>> 0, 0)

/**
 * Converts formatting to an object with one key per value. The font's family, style, axes and features also get a key
 * each, so that they can be compared one by one.
 */
function summarizeFormatting(formatting: CharacterFormatting): StyleSummary {
  const { family, style } = formatting.fontName ?? {}
  const values: Record<string, unknown> = {
    ...formatting,
    fontName: { family, style },
    fontFamily: family,
    fontStyle: style,
    ...featureStatesByKey(formatting),
  }
  for (const { axisTag, value } of formatting.fontVariations ?? [])
    values[`axis:${axisTagName(axisTag ?? 0)}`] = value
  return { values, mixed: new Set() }
}

/**
 * Returns the formatting that all selected texts have in common. While a text is being edited, only its selected
 * characters count.
 */
export function useTextSummary(nodes: readonly NodeRecord[]): TextSummary | null {
  const ed = useEditor()
  const [edits, setEdits] = useState(0)
  useEffect(() => ed.engine.on('TEXT_EDIT', () => setEdits((count) => count + 1)), [ed])
  return useMemo(
    () =>
      nodes.length === 0 || edits < 0
        ? null
        : mergeStyleSummaries([...distinctFormattings(ed.engine, nodes)].map(summarizeFormatting)),
    [ed, nodes, edits],
  )
}

export function summaryValue<Value>(
  summary: TextSummary | null,
  key: string,
  fallback: Value,
): Value | Mixed {
  if (summary?.mixed.has(key)) return MIXED
  return (summary?.values[key] as Value | undefined) ?? fallback
}

let fontChangeCount = 0
const subscribeToFonts = (tell: () => void) =>
  fonts.onChange(() => {
    fontChangeCount++
    tell()
  })

/** Returns the features and axes of the texts' font. Null until the engine has loaded the font. */
export function useFontInfo(summary: TextSummary | null): FontInfo | null {
  const { engine } = useEditor()
  const version = useSyncExternalStore(subscribeToFonts, () => fontChangeCount)
  const { family = '', style = '' } = (summary?.values.fontName ?? {}) as { family?: string; style?: string }
  return useMemo(
    () => (family && version >= 0 ? engine.fontInfo(family, style) : null),
    [engine, family, style, version],
  )
}

export type WriteText = (
  fields: Record<string, unknown>,
  label: string,
  info?: Pick<ChangeInfo, 'final'>,
) => void

/**
 * Returns a function that writes fields to the selected texts. While characters are selected in a text, only these
 * change.
 */
export function useTextWriter(nodes: readonly NodeRecord[]): WriteText {
  const ed = useEditor()
  const refs = idsOf(nodes)
  return (fields, label, info = { final: true }) =>
    void ed.edit(label, info, () => ed.engine.setProps(refs, fields))
}
