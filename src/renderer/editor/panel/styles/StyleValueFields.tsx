/*
 * Shows the editable values of a style, with a separate component for each kind of style. The
 * components read the values from the style's node and write whole fields back through
 * `useStyleWriter`, so a change in a list replaces the complete list. Paints, effects and layout
 * guides share one pattern: rows in a `ValueList`, and one open item whose settings appear in a
 * popover. Text styles have a fixed grid of fields instead. The paint picker stays open the
 * longest relative to its data, so it reads the current paints from the engine before it writes.
 */
import type { ReactNode } from 'react'
import { GRADIENT_TYPES, type PaintType } from '../../../../shared/design/paint.ts'
import {
  changeEffectType,
  createDefaultEffect,
  type Effect,
  type EffectType,
  unavailableEffectTypes,
} from '../../../../shared/look/effects.ts'
import { createDefaultLayoutGuide, type LayoutGuide } from '../../../../shared/look/layout-guides.ts'
import { colorVariableId } from '../../../../shared/variables/records.ts'
import {
  type ChangeInfo,
  ColorPicker,
  IconButton,
  NumericInput,
  PropertyGrid,
  PropertyRow,
  Select,
  useT,
} from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { isImageLike, type Paint, toPickerPaint } from '../../images/paints.ts'
import { bindPaintColor } from '../../variables/binding.ts'
import { updateStyle } from '../../variables/styles.ts'
import type { StyleRecord } from '../../variables/variable-index.ts'
import { EffectSettingsPopover } from '../effects/EffectSettingsPopover.tsx'
import { EFFECT_TYPES, effectTypeInfo } from '../effects/model.ts'
import { GuideSettingsPopover } from '../guides/GuideSettingsPopover.tsx'
import { describeGuide, guideKindInfo } from '../guides/model.ts'
import { useOpenItem, useTrackedEntry } from '../list-entries.ts'
import { useImagePickerProps } from '../paints/PaintPicker.tsx'
import { PaintRow } from '../paints/PaintRow.tsx'
import { paintFromPicker } from '../paints/paint-edits.ts'
import { FontField } from '../type/FontField.tsx'
import {
  FONT_SIZES,
  fontNameWithClosestStyle,
  fontStyleOptions,
  useDocumentFontCounter,
} from '../type/font-choices.ts'
import { useFontFamilies } from '../type/font-families.ts'
import {
  AUTO_LINE_HEIGHT,
  displayedLineHeight,
  parseLetterSpacing,
  parseLineHeight,
} from '../type/text-metrics.ts'
import { BoundPaintRow } from '../variables/bound-fields.tsx'
import { VariableList } from '../variables/VariableList.tsx'
import { OpenVariablesButton } from '../variables/VariablePicker.tsx'

interface Props {
  style: StyleRecord
}
/**
 * Stands for a choice that is complete at once, such as a click on a button, in contrast to the
 * steps of a drag.
 */
const PICKED_CHANGE: ChangeInfo = { final: true, source: 'pick' }

/** Fields for the values of a style. Every change applies at once to all layers that use the style. */
export function StyleValueFields({ style }: Props) {
  // A component per kind keeps the hooks apart: those for fonts, for example, run for text styles
  // alone.
  switch (style.kind) {
    case 'FILL':
      return <PaintStyleFields style={style} />
    case 'TEXT':
      return <TextStyleFields style={style} />
    case 'EFFECT':
      return <EffectStyleFields style={style} />
    case 'GRID':
      return <LayoutGuideStyleFields style={style} />
  }
}

/**
 * Returns functions that write fields of a style and that cancel a drag. All changes during one drag are a single undo
 * step.
 */
function useStyleWriter({ style }: Props) {
  const ed = useEditor()
  return {
    // Controls that can be dragged pass their own `info` along. Calls without it count as final.
    write: (fields: Record<string, unknown>, info: ChangeInfo = PICKED_CHANGE) =>
      void updateStyle(ed, style.id, fields, 'Edit style', info),
    cancel: () => ed.cancelEdit(),
  }
}

interface ListProps {
  add: string
  onAdd: () => void
  children: ReactNode
}
/**
 * The add button comes after the children, so it also follows a popover that is rendered among
 * them.
 */
const ValueList = ({ add, onAdd, children }: ListProps) => (
  <div className="style-values">
    {children}
    <IconButton icon="24.plus.small" label={add} onClick={onAdd} />
  </div>
)

/**
 * Black at 20 percent. The strength is in `opacity`, while the alpha of the color stays 1. The
 * same object goes into each list it is added to, so it must not be changed in place.
 */
const NEW_PAINT: Paint = {
  type: 'SOLID',
  color: { r: 0, g: 0, b: 0, a: 1 },
  opacity: 0.2,
  visible: true,
}

/**
 * One shared empty list, so that a style without paints gives the same reference on every render.
 */
const NO_PAINTS: readonly Paint[] = []

/**
 * Rows are built in list order and then reversed, so the last paint is at the top and `index`
 * still refers to the stored list. An added paint goes to the end and therefore appears first. The
 * remove button is disabled for a single paint, which keeps at least one in the style.
 */
function PaintStyleFields({ style }: Props) {
  const t = useT()
  const { write, cancel } = useStyleWriter({ style })
  const paints: readonly Paint[] = style.node.fillPaints ?? NO_PAINTS
  // `names` supplies the React keys of the rows, and the key of the picker too, so opening another
  // paint mounts a new picker instead of reusing the state of the old one.
  const [open, setOpen, names] = useOpenItem<DOMRect>([style.id], paints)
  const row = (paint: Paint, index: number) => {
    const pick = (anchor: DOMRect) => setOpen({ index, anchor })
    // A solid paint whose color comes from a variable gets a row for the variable. Gradients,
    // images and plain colors get the ordinary row, which edits the paint directly.
    return paint.type === 'SOLID' && colorVariableId(paint) ? (
      <BoundPaintRow nodes={[style.node]} field="fillPaints" index={index} paint={paint} onPick={pick} />
    ) : (
      <PaintRow
        paint={paint}
        label="Color"
        onChange={(next, info) => write({ fillPaints: paints.with(index, next) }, info)}
        onCancel={cancel}
        onPick={pick}
      />
    )
  }
  return (
    <ValueList add={t('Add fill')} onAdd={() => write({ fillPaints: [...paints, NEW_PAINT] })}>
      {paints
        .map((paint, index) => (
          <div key={names[index]} className="style-value">
            {row(paint, index)}
            <IconButton
              icon="24.minus.small"
              label={t('Remove fill')}
              disabled={paints.length < 2}
              onClick={() => write({ fillPaints: paints.toSpliced(index, 1) })}
            />
          </div>
        ))
        .reverse()}
      {open && (
        <StylePaintPicker
          key={names[open.index]}
          {...open}
          style={style}
          paint={paints[open.index]!}
          onClose={() => setOpen(null)}
        />
      )}
    </ValueList>
  )
}

interface PaintPickerProps extends Props {
  paint: Paint
  /**
   * Position in the list at the time of opening. `StylePaintPicker` looks the place up again
   * before it changes the paint's value.
   */
  index: number
  anchor: DOMRect
  onClose: () => void
}

/**
 * Connects the general color picker to one paint of a style. A change goes through `writePaint`,
 * which puts the paint into the list as it is at that moment, not as it was when the picker was
 * rendered.
 */
function StylePaintPicker({ style, paint, index, anchor, onClose }: PaintPickerProps) {
  const t = useT()
  const ed = useEditor()
  const { write, cancel } = useStyleWriter({ style })
  // Follows the paint from its first position, so that `placeIn` can find it in a changed list.
  const entry = useTrackedEntry(anchor, index, style.node.fillPaints ?? NO_PAINTS)
  // Reads the style's current paints and the index of the edited one. They may have changed, because a chosen image can
  // arrive after the picker has closed and other users can edit the list.
  const readCurrentPaints = () => {
    // Reads from the engine and not from `style`, because a callback that runs later would still
    // hold the `style` of an older render.
    const list: readonly Paint[] = ed.engine.readNode(style.id)?.fillPaints ?? NO_PAINTS
    // An index of -1 means that the paint can't be located in the list.
    return { list, at: entry?.placeIn(list) ?? -1 }
  }
  // Has the shape of a React ref, but `current` is a getter, so each access reads the paint anew.
  const latest = {
    get current() {
      const { list, at } = readCurrentPaints()
      // For an index of -1, `list[-1]` is undefined and the paint from the last render is used.
      return list[at] ?? paint
    },
  }
  const writePaint = (next: Paint, info?: ChangeInfo) => {
    const { list, at } = readCurrentPaints()
    // The check is essential, because `with(-1, next)` counts from the end and would replace the
    // last paint of the list. A change to a paint that is gone is dropped instead.
    if (at >= 0) write({ fillPaints: list.with(at, next) }, info)
  }
  const image = useImagePickerProps({ paint, latest, set: writePaint, cancel, onMakeImage: null })
  // Image and video are offered only if the paint already is of such a type. For other paints the
  // choice is limited to solid colors and gradients.
  const media: readonly PaintType[] = isImageLike(paint) ? ['IMAGE', 'VIDEO'] : []
  // If the color comes from a variable, the picker opens on the libraries with that variable
  // marked as the current one. For null it opens on the color itself.
  const bound = colorVariableId(paint)
  return (
    <ColorPicker
      {...image}
      uncropped
      anchor={anchor}
      placement="bottom-start"
      value={toPickerPaint(paint)}
      paintTypes={['SOLID', ...GRADIENT_TYPES, ...media]}
      onChange={(next, info) => writePaint(paintFromPicker(latest.current, next), info)}
      onCancel={cancel}
      onClose={onClose}
      startInLibraries={bound !== null}
      libraries={
        <VariableList
          types={['COLOR']}
          current={bound}
          label={t('Libraries')}
          onPick={({ id }) => bindPaintColor(ed, [style.id], 'fillPaints', index, id)}
          footer={<OpenVariablesButton onDone={onClose} />}
        />
      }
    />
  )
}

/**
 * Edits the font, size, line height and letter spacing. The size has two controls, a field and a
 * list of presets, which write the same `fontSize`.
 */
function TextStyleFields({ style }: Props) {
  const t = useT()
  const { write, cancel } = useStyleWriter({ style })
  const list = useFontFamilies()
  const fileFamilies = useDocumentFontCounter()
  const { node } = style
  // The fallbacks in this component are for display. A value that the style lacks is not stored
  // until the user changes its field.
  const { family, style: face } = node.fontName ?? { family: 'Inter', style: 'Regular' }
  // The presets are merged with this size in a `Set`, so the list can show a size that isn't a
  // preset and doesn't show one twice. They are sorted by number, since the default order compares
  // text and puts 100 before 12.
  const size = node.fontSize ?? 12
  // With a unit, the field shows a percentage and the stored value is a factor: 150 is written as
  // 1.5 with `RAW`. Without a unit, the number is written unchanged as pixels. Clearing the field
  // or typing the keyword goes back to the automatic line height.
  const line = displayedLineHeight(node.lineHeight)
  const spacing = node.letterSpacing ?? { value: 0, units: 'PERCENT' }
  // Dragging or stepping keeps pixels if the style uses them and writes percent otherwise. Typed
  // text goes through `parseLetterSpacing`, whose result brings its own units.
  const pixels = spacing.units === 'PIXELS'
  // Handles typed text for line height and letter spacing. If the parser returns null, nothing is
  // written and the result is false, which tells the field that the text wasn't used.
  const onText = (field: string, typed: object | null) => {
    if (typed) write({ [field]: typed })
    return typed !== null
  }
  return (
    <PropertyGrid className="style-text">
      <PropertyRow span={2}>
        <FontField
          family={family}
          style={face}
          list={list}
          fileFamilies={fileFamilies}
          onPick={(font) =>
            write({
              fontName: fontNameWithClosestStyle(
                font.family,
                fontStyleOptions(list, font.family),
                font.style,
              ),
            })
          }
        />
      </PropertyRow>
      <PropertyRow>
        <Select<string>
          label={t('Font style')}
          value={face}
          options={fontStyleOptions(list, family, face).map((each) => ({ value: each, label: each }))}
          onChange={(next) => write({ fontName: { family, style: next, postscript: '' } })}
        />
        <NumericInput
          label={t('Font size')}
          min={1}
          max={1000}
          value={size}
          onChange={(fontSize, info) => write({ fontSize }, info)}
          onCancel={cancel}
        />
      </PropertyRow>
      <PropertyRow>
        <NumericInput
          label={t('Line height')}
          prefix="24.text.line-height"
          placeholder={t('Auto')}
          min={0}
          value={line.value}
          unit={line.unit}
          onChange={(value, info) =>
            write(
              { lineHeight: line.unit ? { value: value / 100, units: 'RAW' } : { value, units: 'PIXELS' } },
              info,
            )
          }
          keywords={[t('Auto')]}
          onKeyword={() => write({ lineHeight: AUTO_LINE_HEIGHT })}
          onClear={() => write({ lineHeight: AUTO_LINE_HEIGHT })}
          onText={(raw) => onText('lineHeight', parseLineHeight(raw))}
          onCancel={cancel}
        />
        <NumericInput
          label={t('Letter spacing')}
          prefix="24.text.letter-spacing"
          value={spacing.value}
          unit={pixels ? undefined : '%'}
          onText={(raw) => onText('letterSpacing', parseLetterSpacing(raw))}
          onChange={(value, info) =>
            write({ letterSpacing: { value, units: pixels ? 'PIXELS' : 'PERCENT' } }, info)
          }
          onCancel={cancel}
        />
      </PropertyRow>
      <PropertyRow>
        <span className="form-label">{t('Sizes')}</span>
        <Select<number>
          label={t('Font size presets')}
          value={size}
          options={[...new Set([...FONT_SIZES, size])]
            .sort((a, b) => a - b)
            .map((each) => ({ value: each, label: String(each) }))}
          onChange={(fontSize) => write({ fontSize })}
        />
      </PropertyRow>
    </PropertyGrid>
  )
}

/**
 * Works like the list of paints: the last effect is at the top, and a single one can't be removed.
 * A type that `unavailableEffectTypes` reports for a row is disabled in its menu, and the settings
 * popover gets the same set for the open effect.
 */
function EffectStyleFields({ style }: Props) {
  const t = useT()
  const { write, cancel } = useStyleWriter({ style })
  const effects: readonly Effect[] = style.node.effects ?? []
  const [open, setOpen, names] = useOpenItem([style.id], effects)
  // Replaces one effect and keeps the others at their positions. An index outside the list leaves
  // the effects as they are.
  const set = (index: number, effect: Effect, info?: ChangeInfo) =>
    write({ effects: effects.map((each, at) => (at === index ? effect : each)) }, info)
  // Undefined if the list no longer has an item at that position, for instance after a removal.
  // The popover is left out then.
  const opened = open && effects[open.index]
  // The settings button is a toggle: it closes the popover if its own row is open, and otherwise
  // moves it to this row.
  return (
    <ValueList add={t('Add effect')} onAdd={() => write({ effects: [...effects, createDefaultEffect()] })}>
      {effects
        .map((effect, index) => (
          <div key={names[index]} className="style-value">
            <IconButton
              icon={effectTypeInfo(effect.type).icon}
              label={t('Effect settings')}
              aria-expanded={open?.index === index}
              onClick={(event) =>
                setOpen(open?.index === index ? null : { index, anchor: event.currentTarget })
              }
            />
            <Select<string>
              variant="ghost"
              label={t('Effect type')}
              value={effectTypeInfo(effect.type).value}
              options={EFFECT_TYPES.map(({ value, label }) => ({
                value,
                label: t(label),
                disabled: unavailableEffectTypes(effects, index).has(value),
              }))}
              onChange={(type) => set(index, changeEffectType(effect, type as EffectType))}
            />
            <IconButton
              icon="24.minus.small"
              label={t('Remove effect')}
              disabled={effects.length < 2}
              onClick={() => write({ effects: effects.toSpliced(index, 1) })}
            />
          </div>
        ))
        .reverse()}
      {open && opened && (
        <EffectSettingsPopover
          effect={opened}
          anchor={open.anchor}
          full={unavailableEffectTypes(effects, open.index)}
          onChange={(effect, info) => set(open.index, effect, info)}
          onCancel={cancel}
          onClose={() => setOpen(null)}
        />
      )}
    </ValueList>
  )
}

/**
 * Has the same structure as the effects, but a row shows a description of the guide instead of a
 * menu of types. The guides are stored in `layoutGrids`, and each change writes that whole list.
 */
function LayoutGuideStyleFields({ style }: Props) {
  const t = useT()
  const { write, cancel } = useStyleWriter({ style })
  const guides: readonly LayoutGuide[] = style.node.layoutGrids ?? []
  const [open, setOpen, names] = useOpenItem([style.id], guides)
  // Guards the popover in the same way as for effects: without a guide at the open position, it
  // isn't rendered.
  const opened = open && guides[open.index]
  return (
    <ValueList
      add={t('Add layout guide')}
      onAdd={() => write({ layoutGrids: [...guides, createDefaultLayoutGuide()] })}
    >
      {guides
        .map((guide, index) => (
          <div key={names[index]} className="style-value">
            <IconButton
              icon={guideKindInfo(guide).icon}
              label={t('Layout guide settings')}
              aria-expanded={open?.index === index}
              onClick={(event) =>
                setOpen(open?.index === index ? null : { index, anchor: event.currentTarget })
              }
            />
            <span className="panel-item-name">{describeGuide(guide)}</span>
            <IconButton
              icon="24.minus.small"
              label={t('Remove layout guide')}
              disabled={guides.length < 2}
              onClick={() => write({ layoutGrids: guides.toSpliced(index, 1) })}
            />
          </div>
        ))
        .reverse()}
      {open && opened && (
        <GuideSettingsPopover
          guide={opened}
          anchor={open.anchor}
          onChange={(guide, info) =>
            write({ layoutGrids: guides.map((each, at) => (at === open.index ? guide : each)) }, info)
          }
          onCancel={cancel}
          onClose={() => setOpen(null)}
        />
      )}
    </ValueList>
  )
}
