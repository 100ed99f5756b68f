/*
 * Shows font, size, spacing and alignment of the selected texts and writes changes to them. A
 * summary of the selected text feeds the fields; fields where one value fits all parts use the
 * text writer, while steps and family changes go run by run. Font previews are unfinished changes
 * that must be cancelled before another preview or the final choice. If a common text style is
 * applied, it takes the place of the font rows. Settings without room here open in a popover.
 */
import { useRef, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { type ChangeInfo, isMixed, type Mixed } from '../../../../shared/design/interaction.ts'
import { isIdInsideInstance } from '../../../../shared/document/layer-kinds.ts'
import {
  Icon,
  IconButton,
  MenuButton,
  NumericInput,
  PanelSection,
  PropertyGrid,
  PropertyRow,
  SegmentedControl,
  Select,
  useT,
} from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { BindUnboundFieldButton, BoundPropertyRow } from '../components/BindButton.tsx'
import { toBindTarget } from '../components/property-binding.ts'
import { cancelScrub, exitToCanvas } from '../handlers.ts'
import { usePropertyLabels } from '../hooks.ts'
import { idsOf, mixedValue } from '../mixed.ts'
import type { SectionProps } from '../places.ts'
import { useSelectedTextStyles } from '../selected-text.ts'
import type { ShownFields } from '../shown-fields.ts'
import { AppliedStyle } from '../styles/AppliedStyle.tsx'
import { StylesButton } from '../styles/StylesButton.tsx'
import { commonStyleId } from '../styles/style-slots.ts'
import { VariableBindableField } from '../VariableBindableField.tsx'
import { FontField } from './FontField.tsx'
import {
  FONT_SIZES,
  fontNameWithClosestStyle,
  fontStyleOptions,
  useDocumentFontCounter,
} from './font-choices.ts'
import { type FontName, useFontFamilies } from './font-families.ts'
import { OutdatedTextLayoutBanner } from './OutdatedTextLayoutBanner.tsx'
import { TypeSettingsPopover } from './TypeSettingsPopover.tsx'
import { AUTO_LINE_HEIGHT, displayedLineHeight, parseLetterSpacing, parseLineHeight } from './text-metrics.ts'
import { type CharacterFormatting, createNumberHandlersPerRun, editSelectedTextRuns } from './text-runs.ts'
import { summaryValue, type TextSummary, useTextSummary, useTextWriter } from './text-summary.ts'
import './type.css'

/**
 * Used if a run or the summary has no size. An automatic line height is then estimated as 12 × 1.2
 * = 14.4, rounded to 14.
 */
const DEFAULT_FONT_SIZE = 12
/** Typical height of a line, as a multiple of the font size. */
const TYPICAL_LINE_HEIGHT = 1.2

/**
 * Returns the line height as a number. An automatic line height is estimated in pixels, so that the user can increase
 * and decrease it.
 */
const lineHeightAsNumber = ({ lineHeight, fontSize }: CharacterFormatting): number =>
  displayedLineHeight(lineHeight).value ?? Math.round((fontSize ?? DEFAULT_FONT_SIZE) * TYPICAL_LINE_HEIGHT)

/**
 * A value with a unit is a percentage and is stored as a factor: 150 becomes 1.5 RAW. Without a
 * unit it is stored in pixels, so 18 stays 18 PIXELS. Negative input becomes 0.
 */
const toLineHeight = (unit: string | undefined, typed: number): CharacterFormatting['lineHeight'] => {
  const value = Math.max(0, typed)
  return unit ? { value: value / 100, units: 'RAW' } : { value, units: 'PIXELS' }
}

/**
 * Shared by the bind button and the bound row, so that both refer to the same field.
 */
const TEXT_FIELD = { field: 'TEXT_DATA', type: 'TEXT' } as const

/**
 * Section for the font, size, spacing and alignment of the selected texts, or of the selected characters while a text
 * is being edited.
 */
export function TypographySection({ nodes }: SectionProps) {
  const t = useT()
  const labels = usePropertyLabels()
  const summary = useTextSummary(nodes)
  // Holds the button that opened the settings, or null while they are closed. One state thus
  // serves both as the open flag and as the popover's anchor.
  const [settings, setSettings] = useState<Element | null>(null)
  // These nodes carry the styles of the selected text, and only the style controls use them.
  // Properties and banners below still get the selected nodes themselves.
  const { nodes: words } = useSelectedTextStyles(nodes)
  const style = commonStyleId(words, 'text')
  // Texts with different styles give a mixed value, which doesn't count as styled, so the font
  // rows stay visible for them.
  const styled = style !== null && !isMixed(style)
  // A single node inside an instance is enough to remove binding of the text content for the whole
  // selection.
  const bound = nodes.some(({ guid }) => isIdInsideInstance(guid)) ? null : toBindTarget(idsOf(nodes))
  // The alignment row stays outside the condition on styled, so alignment and the settings button
  // can be reached with a style applied too. A second click on that button closes the popover.
  return (
    <PanelSection
      title={t('Typography')}
      actions={
        <>
          {bound && <BindUnboundFieldButton {...bound} {...TEXT_FIELD} />}
          <StylesButton nodes={words} slot="text" />
        </>
      }
    >
      <OutdatedTextLayoutBanner nodes={nodes} />
      {styled && <AppliedStyle nodes={words} slot="text" />}
      {bound && (
        <PropertyGrid className="bound-words">
          <BoundPropertyRow {...bound} {...TEXT_FIELD} />
        </PropertyGrid>
      )}
      <PropertyGrid labels={labels} className={styled ? 'after-style' : undefined}>
        {!styled && <FontRows nodes={nodes} summary={summary} />}
        <TextAlignmentRow
          nodes={nodes}
          action={
            <IconButton
              icon="24.adjust.small"
              tone="secondary"
              label={t('Type settings')}
              aria-expanded={settings !== null}
              onClick={(event) => setSettings(settings ? null : event.currentTarget)}
            />
          }
        />
      </PropertyGrid>
      {settings && (
        <TypeSettingsPopover
          nodes={nodes}
          summary={summary}
          anchor={settings}
          onClose={() => setSettings(null)}
        />
      )}
    </PanelSection>
  )
}
TypographySection.shows = {} satisfies ShownFields

interface Props {
  nodes: readonly NodeRecord[]
  summary: TextSummary | null
}

/**
 * Fields for font, style, size, line height and letter spacing. An entered value is the same for
 * the whole selection and goes through write. The handlers per run instead start from the run's
 * own value, so that stepping sizes 12 and 20 doesn't make them equal.
 */
function FontRows({ nodes, summary }: Props) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  const write = useTextWriter(nodes)
  const list = useFontFamilies()
  const fileFamilies = useDocumentFontCounter()
  const family: string | Mixed = summaryValue(summary, 'fontFamily', 'Inter')
  const style: string | Mixed = summaryValue(summary, 'fontStyle', 'Regular')
  const size: number | Mixed = summaryValue(summary, 'fontSize', DEFAULT_FONT_SIZE)
  // Styles belong to one family, so with mixed families the list is empty and the style menu
  // disabled.
  const styles = isMixed(family) ? [] : fontStyleOptions(list, family, isMixed(style) ? undefined : style)
  // Sets the font. If the user chose only a family, every part of the text keeps its style, so bold words stay bold.
  const setFont = ({ family, style, nearest }: FontName, info: Pick<ChangeInfo, 'final'>) => {
    // Uses the newly chosen family, not the current one, whose styles may differ.
    const offered = fontStyleOptions(list, family)
    // With nearest set, a Bold run asks for the closest style to Bold in the new family. A run
    // without a font name, or a choice without nearest, uses the chosen style.
    editSelectedTextRuns(ed, 'Font', info, refs, ({ fontName }) => ({
      fontName: fontNameWithClosestStyle(family, offered, (nearest && fontName?.style) || style),
    }))
  }
  // Whether a font is being previewed on the text. Each preview is undone before the next one.
  const isPreviewing = useRef(false)
  // Null means that no font is highlighted any more, so the previous preview is only undone. The
  // flag is set after endPreview, which clears it.
  const onPreview = (font: FontName | null) => {
    endPreview()
    isPreviewing.current = font !== null
    if (font) setFont(font, { final: false })
  }
  // Cancels only if a preview is active, so it can be called before any change. The flag is a ref
  // because handlers need its current value at once and nothing on screen depends on it.
  const endPreview = () => {
    if (isPreviewing.current) cancelScrub(ed)
    isPreviewing.current = false
  }
  const onCancel = () => cancelScrub(ed)
  const onExit = exitToCanvas(ed)
  // Without info, as from the presets menu, the size is written as a plain change; the number
  // field passes its info along.
  const pickSize = (fontSize: number, info?: ChangeInfo) => write({ fontSize }, 'Font size', info)

  const lineHeight: NodeRecord['lineHeight'] | Mixed = summaryValue(summary, 'lineHeight', AUTO_LINE_HEIGHT)
  // Null for mixed line heights. The field then has no unit, and a number entered for the whole
  // selection is stored in pixels.
  const line = isMixed(lineHeight) ? null : displayedLineHeight(lineHeight)
  const spacing: NodeRecord['letterSpacing'] | Mixed = summaryValue(summary, 'letterSpacing', {
    value: 0,
    units: 'PERCENT',
  })
  // Anything but a common value in pixels is shown and stored as a percentage, including mixed
  // spacing. Steps per run keep the run's own unit instead.
  const spacingUnits = isMixed(spacing) || spacing?.units !== 'PIXELS' ? 'PERCENT' : 'PIXELS'
  // Handles typed text. The result tells the field whether the text was understood; if not,
  // nothing is written.
  const onLineText = (raw: string): boolean => {
    const typed = parseLineHeight(raw)
    if (typed) write({ lineHeight: typed }, 'Line height')
    return typed !== null
  }
  // Works like onLineText, but the unit comes from the parsed text and may differ from the one
  // shown.
  const onSpacingText = (raw: string): boolean => {
    const typed = parseLetterSpacing(raw)
    if (typed) write({ letterSpacing: typed }, 'Letter spacing')
    return typed !== null
  }
  // For line height and letter spacing, onChange, onCancel and onExit stand after the spread
  // handlers, because later props replace earlier ones of the same name. The size menu adds the
  // current size if it is no preset, and the Set drops it if it is. The comparison in sort is
  // needed because sorting as text would put 100 before 12.
  return (
    <>
      <PropertyRow span={2} label={t('Font')}>
        <VariableBindableField nodes={nodes} fields={['FONT_FAMILY']} className="design-fill before-menu">
          <FontField
            family={family}
            style={style}
            list={list}
            fileFamilies={fileFamilies}
            onPreview={onPreview}
            onPick={(font) => {
              // The preview must end first. Otherwise setFont could take a run's previewed style
              // for its own when it looks for the closest one.
              endPreview()
              setFont(font, { final: true })
            }}
          />
        </VariableBindableField>
      </PropertyRow>
      <PropertyRow labels={[t('Style'), t('Size')]}>
        <VariableBindableField nodes={nodes} fields={['FONT_STYLE']} className="before-menu">
          <Select<string>
            label={t('Font style')}
            value={style}
            disabled={isMixed(family)}
            options={styles.map((each) => ({ value: each, label: each }))}
            onPreview={(next) => {
              // A style can't be written without its family, and mixed families don't give one.
              if (isMixed(family)) return
              endPreview()
              // Marks the preview before writing it, so that the next highlight, or leaving the
              // menu, knows there is something to undo.
              isPreviewing.current = next !== null
              if (next)
                write({ fontName: { family, style: next, postscript: '' } }, 'Font style', { final: false })
            }}
            onChange={(next) => {
              // Runs even if nothing is written afterwards, so that no preview remains on the
              // text.
              endPreview()
              if (!isMixed(family)) write({ fontName: { family, style: next, postscript: '' } }, 'Font style')
            }}
          />
        </VariableBindableField>
        <VariableBindableField nodes={nodes} fields={['FONT_SIZE']} className="menu-field before-menu">
          <NumericInput
            label={t('Font size')}
            min={1}
            max={1000}
            value={size}
            onChange={pickSize}
            {...createNumberHandlersPerRun(
              ed,
              'Font size',
              refs,
              ({ fontSize = DEFAULT_FONT_SIZE }) => fontSize,
              (value) => ({ fontSize: Math.min(1000, Math.max(1, value)) }),
            )}
            onCancel={onCancel}
            onExit={onExit}
          />
          <MenuButton
            label={t('Font size presets')}
            overField=".menu-field"
            entries={[...new Set([...FONT_SIZES, ...(isMixed(size) ? [] : [size])])]
              .sort((a, b) => a - b)
              .map((each) => ({ id: String(each), label: String(each), checked: each === size }))}
            onSelect={(id) => pickSize(Number(id))}
          >
            <Icon name="16.chevron.down.small" />
          </MenuButton>
        </VariableBindableField>
      </PropertyRow>
      <PropertyRow labels={[t('Line height'), t('Letter spacing')]}>
        <VariableBindableField nodes={nodes} fields={['LINE_HEIGHT']} prefix="24.text.line-height">
          <NumericInput
            label={t('Line height')}
            prefix="24.text.line-height"
            min={0}
            value={isMixed(lineHeight) ? lineHeight : (line?.value ?? null)}
            unit={line?.unit}
            placeholder={t('Auto')}
            keywords={[t('Auto')]}
            onKeyword={() => write({ lineHeight: AUTO_LINE_HEIGHT }, 'Line height')}
            onClear={() => write({ lineHeight: AUTO_LINE_HEIGHT }, 'Line height')}
            onText={onLineText}
            {...createNumberHandlersPerRun(
              ed,
              'Line height',
              refs,
              lineHeightAsNumber,
              (value, { lineHeight: own }) => ({
                lineHeight: toLineHeight(displayedLineHeight(own).unit, value),
              }),
            )}
            onChange={(value, info) =>
              write({ lineHeight: toLineHeight(line?.unit, value) }, 'Line height', info)
            }
            onCancel={onCancel}
            onExit={onExit}
          />
        </VariableBindableField>
        <VariableBindableField nodes={nodes} fields={['LETTER_SPACING']} prefix="24.text.letter-spacing">
          <NumericInput
            label={t('Letter spacing')}
            prefix="24.text.letter-spacing"
            value={isMixed(spacing) ? spacing : (spacing?.value ?? 0)}
            unit={spacingUnits === 'PIXELS' ? 'px' : '%'}
            onText={onSpacingText}
            {...createNumberHandlersPerRun(
              ed,
              'Letter spacing',
              refs,
              ({ letterSpacing: own }) => own?.value ?? 0,
              (value, { letterSpacing: own }) => ({
                letterSpacing: { value, units: own?.units ?? 'PERCENT' },
              }),
            )}
            onChange={(value, info) =>
              write({ letterSpacing: { value, units: spacingUnits } }, 'Letter spacing', info)
            }
            onCancel={onCancel}
            onExit={onExit}
          />
        </VariableBindableField>
      </PropertyRow>
    </>
  )
}

/**
 * Sets horizontal and vertical alignment for whole nodes, even while only some characters are
 * selected. The action is placed at the end of the row by the caller. JUSTIFIED isn't among the
 * choices here, so a justified text matches none of them; the type settings offer it.
 */
function TextAlignmentRow({ nodes, action }: { nodes: readonly NodeRecord[]; action: React.ReactNode }) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  // Missing values count as LEFT and TOP, so a text without the property and one with the explicit
  // default don't appear as mixed.
  const across = mixedValue(nodes.map((node) => node.textAlignHorizontal ?? 'LEFT'))
  const down = mixedValue(nodes.map((node) => node.textAlignVertical ?? 'TOP'))
  return (
    <PropertyRow label={t('Alignment')} action={action}>
      <SegmentedControl
        fullWidth
        label={t('Horizontal alignment')}
        value={across}
        options={[
          { value: 'LEFT', icon: '24.text.left', tooltip: t('Text align left') },
          { value: 'CENTER', icon: '24.text.center', tooltip: t('Text align center') },
          { value: 'RIGHT', icon: '24.text.right', tooltip: t('Text align right') },
        ]}
        onChange={(textAlignHorizontal) => ed.setProps(refs, { textAlignHorizontal }, 'Text align')}
      />
      <SegmentedControl
        fullWidth
        label={t('Vertical alignment')}
        value={down}
        options={[
          { value: 'TOP', icon: '24.text.top', tooltip: t('Align top') },
          { value: 'CENTER', icon: '24.text.middle', tooltip: t('Align middle') },
          { value: 'BOTTOM', icon: '24.text.bottom', tooltip: t('Align bottom') },
        ]}
        onChange={(textAlignVertical) => ed.setProps(refs, { textAlignVertical }, 'Text align')}
      />
    </PropertyRow>
  )
}
