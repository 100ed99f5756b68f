/*
 * Condenses the formatting of the selected texts into one summary of shared values and mixed keys,
 * and writes changes back through the editor. Each node is summarised from the engine's range
 * styles or from its own fields, then the summaries are merged. Components read single entries
 * with `valueOf` and look up the font with `useFontInfo`. Two counters make the memoised results
 * follow state that lives outside React: text editing in the engine and font loading.
 */
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import type { FontInfo, NodeRecord } from '../../../../../engine/index.ts'
import { type ChangeInfo, MIXED, type Mixed } from '../../../../shared/design/interaction.ts'
import { mergeRangeStyles, type StyleSummary } from '../../../../shared/text/styles.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor } from '../../controller/hooks.ts'
import { fonts } from '../../fonts/index.ts'
import { refsOf } from '../mixed.ts'

export type TextSummary = StyleSummary

/**
 * Read straight from the node when the engine isn't asked for a range or returns none.
 */
const OWN_FIELDS = [
  'fontName',
  'fontSize',
  'fontVariations',
  'detachOpticalSizeFromFontSize',
  'lineHeight',
  'letterSpacing',
  'textCase',
  'textDecoration',
  'textDecorationThickness',
  'textUnderlineOffset',
  'toggledOnOTFeatures',
  'toggledOffOTFeatures',
] as const satisfies readonly (keyof NodeRecord)[]

/**
 * Reverses `axisTagNumber`, one byte per letter: 0x77676874 becomes "wght", so that axis is stored
 * under the key "axis:wght".
 */
const tagText = (tag: number) =>
  String.fromCharCode(tag >>> 24, (tag >>> 16) & 255, (tag >>> 8) & 255, tag & 255)
/** A tag's four letters as the number documents keep. */
export const axisTagNumber = (tag: string): number =>
  [...tag].reduce((number, letter) => (number * 256 + letter.charCodeAt(0)) >>> 0, 0)

/** Families, styles and axes get keys of their own, so that one of them can differ alone. */
function opened(values: Record<string, unknown>, mixed: readonly string[]): StyleSummary {
  const { fontName, fontVariations } = values as Pick<NodeRecord, 'fontName' | 'fontVariations'>
  return {
    values: {
      ...values,
      ...(fontName && { fontFamily: fontName.family, fontStyle: fontName.style }),
      ...Object.fromEntries(
        (fontVariations ?? []).map(({ axisTag, value }) => [`axis:${tagText(axisTag ?? 0)}`, value]),
      ),
    },
    mixed: new Set([...mixed, ...(mixed.includes('fontName') ? ['fontFamily', 'fontStyle'] : [])]),
  }
}

function summaryOf({ engine }: EditorController, node: NodeRecord): StyleSummary {
  const text = engine.textEdit
  const selected = text?.active && text.ref === node.guid ? text : null
  const runs = node.textData?.styleOverrideTable?.length
  if (selected || runs) {
    // A missing `selEnd` counts as a bare caret at `from`.
    const from = selected?.selStart ?? 0
    const to = selected ? (selected.selEnd ?? from) : (node.textData?.characters ?? '').length
    // A selection can run backwards: ends 8 and 3 are passed as 3 to 8.
    const range = engine.textRangeStyle(node.guid, { from: Math.min(from, to), to: Math.max(from, to) })
    if (range) return opened(range.values as Record<string, unknown>, range.mixed)
  }
  // Undefined fields are left out, so that `valueOf` returns its fallback for them.
  const own = OWN_FIELDS.flatMap((field) => (node[field] === undefined ? [] : [[field, node[field]]]))
  return opened(Object.fromEntries(own), [])
}

/** What the selected texts, or the selected words of one, have in common. */
export function useTextSummary(nodes: readonly NodeRecord[]): TextSummary | null {
  const ed = useEditor()
  // Counts edit events only to renew the memo below, because a moved selection need not change
  // `nodes`. The count is never negative.
  const [edits, setEdits] = useState(0)
  useEffect(() => ed.engine.on('TEXT_EDIT', () => setEdits((count) => count + 1)), [ed])
  return useMemo(
    () =>
      nodes.length === 0 || edits < 0 ? null : mergeRangeStyles(nodes.map((node) => summaryOf(ed, node))),
    [ed, nodes, edits],
  )
}

/**
 * Mixed is checked first, so a value stored beside a mixed key is never shown as common.
 */
export function valueOf<Value>(summary: TextSummary | null, key: string, fallback: Value): Value | Mixed {
  if (summary?.mixed.has(key)) return MIXED
  return (summary?.values[key] as Value | undefined) ?? fallback
}

let changes = 0
/**
 * Defined outside the hook so that its identity is stable; a new function on each render would
 * subscribe again.
 */
const followFonts = (tell: () => void) =>
  fonts.onChange(() => {
    // Must come before `tell`, because React compares the snapshot then and skips the render if
    // the number is unchanged.
    changes++
    tell()
  })

/** What the engine knows of the texts' font, once it has it. */
export function useFontInfo(summary: TextSummary | null): FontInfo | null {
  const { engine } = useEditor()
  const version = useSyncExternalStore(followFonts, () => changes)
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

/** Writes fields on the selected texts; while words are selected, on those alone. */
export function useWrite(nodes: readonly NodeRecord[]): WriteText {
  const ed = useEditor()
  const refs = refsOf(nodes)
  return (fields, label, info = { final: true }) =>
    void ed.edit(label, info, () => ed.engine.setProps(refs, fields))
}
