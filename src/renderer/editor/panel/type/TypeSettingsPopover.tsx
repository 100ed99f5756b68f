/*
 * Shows text settings in tabs beside the panel, below a live sample of the current formatting. The
 * font info is looked up once here and shared by the tabs, and its axes decide whether there is a
 * tab for variable fonts. The sample uses the same summary as the tabs and translates the stored
 * values to CSS.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { parseStyleName } from '../../../../shared/fonts/match.ts'
import { isMixed, type Mixed, Popover, ScrollArea, Tabs, useT } from '../../../design/index.ts'
import { FontAxesTab } from './FontAxesTab.tsx'
import { separateParametricAxes } from './font-axes.ts'
import { findFamily, useFontFamilies } from './font-families.ts'
import { usePreviewFontFamily } from './font-previews.ts'
import { TypeBasicsTab } from './TypeBasicsTab.tsx'
import { TypeDetailsTab } from './TypeDetailsTab.tsx'
import { summaryValue, type TextSummary, type TypeTabProps, useFontInfo } from './text-summary.ts'

interface TypeSettingsProps {
  nodes: readonly NodeRecord[]
  summary: TextSummary | null
  /**
   * The element next to which the popover is placed.
   */
  anchor: Element
  onClose: () => void
}

/** Popover with the text settings for which the panel has no space. */
export function TypeSettingsPopover({ nodes, summary, anchor, onClose }: TypeSettingsProps) {
  const t = useT()
  const info = useFontInfo(summary)
  // Until font info is available there are no axes, and the Variable tab stays hidden.
  const axes = separateParametricAxes(info?.axes ?? [])
  const variable = axes.shown.length + axes.more.length > 0
  const [chosen, setChosen] = useState('basics')
  // The user's choice stays in state even if the current font has no axes. Basics is shown in the
  // meantime, and the Variable tab comes back once a font with axes is selected.
  const tab = chosen === 'variable' && !variable ? 'basics' : chosen
  const tabProps = { nodes, summary, info }
  return (
    <Popover
      anchor={anchor}
      placement="left-of-panel"
      width={240}
      label={t('Type settings')}
      reserveHeight={560}
      header={
        <Tabs
          label={t('Type settings')}
          value={tab}
          onChange={setChosen}
          tabs={[
            { value: 'basics', label: t('Basics') },
            { value: 'details', label: t('Details') },
            ...(variable ? [{ value: 'variable', label: t('Variable') }] : []),
          ]}
        />
      }
      onClose={onClose}
    >
      <TypePreview nodes={nodes} summary={summary} />
      <ScrollArea className="type-body">
        {tab === 'basics' && <TypeBasicsTab {...tabProps} />}
        {tab === 'details' && <TypeDetailsTab {...tabProps} />}
        {tab === 'variable' && <FontAxesTab {...tabProps} axes={axes.shown} more={axes.more} />}
      </ScrollArea>
    </Popover>
  )
}

/**
 * SMALL_CAPS is missing on purpose of the lookup: CSS sets it with font-variant-caps, not
 * text-transform. ORIGINAL finds no entry either, so the property stays undefined and the text
 * unchanged.
 */
const CSS_TEXT_TRANSFORM = { UPPER: 'uppercase', LOWER: 'lowercase', TITLE: 'capitalize' } as const
const CSS_TEXT_DECORATION = { UNDERLINE: 'underline', STRIKETHROUGH: 'line-through' } as const

/**
 * Hidden from assistive technology, as it only repeats visually what the settings say. Mixed
 * values leave their CSS property unset.
 */
function TypePreview({ nodes, summary }: Pick<TypeTabProps, 'nodes' | 'summary'>) {
  const t = useT()
  // Falls back to the family of the first node and then to Inter.
  const family: string | Mixed = summaryValue(summary, 'fontFamily', nodes[0]?.fontName?.family ?? 'Inter')
  const style: string | Mixed = summaryValue(summary, 'fontStyle', 'Regular')
  const list = useFontFamilies()
  // A mixed family can't be looked up, so the sample then keeps the inherited font.
  const known = isMixed(family) ? undefined : findFamily(list, family)
  // fonts from the online catalogue can't be shown here, because their previews contain only the characters of the
  // family's name
  const css = usePreviewFontFamily(known && known.source !== 'google' ? known : null)
  const decoration: string | Mixed = summaryValue(summary, 'textDecoration', 'NONE')
  const letterCase: string | Mixed = summaryValue(summary, 'textCase', 'ORIGINAL')
  // CSS needs weight and slant separately, but the font stores them together in a style name such
  // as Bold Italic.
  const look = isMixed(style) ? null : parseStyleName(style)
  return (
    <div
      aria-hidden
      className="type-preview"
      style={{
        fontFamily: css ? `${css}, var(--ds-font-family, inherit)` : undefined,
        fontWeight: look?.weight,
        fontStyle: look?.italic ? 'italic' : undefined,
        textDecoration: isMixed(decoration)
          ? undefined
          : CSS_TEXT_DECORATION[decoration as keyof typeof CSS_TEXT_DECORATION],
        textTransform: isMixed(letterCase)
          ? undefined
          : CSS_TEXT_TRANSFORM[letterCase as keyof typeof CSS_TEXT_TRANSFORM],
        fontVariantCaps: letterCase === 'SMALL_CAPS' ? 'small-caps' : undefined,
      }}
    >
      {t('Preview')}
    </div>
  )
}
