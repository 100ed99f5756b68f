/*
 * Puts together the colour picker's popover, from the tabs at its top to the editor for the
 * current type of paint. `ColorPicker` creates one `edit` object from the caller's paint and
 * callbacks, and the editors below it share that object and send their changes through it.
 * `CustomPaintEditor` chooses the editor and keeps the settings that the caller doesn't control.
 * For the colour of a gradient stop it opens a second `ColorPicker`, whose result is written back
 * into the gradient.
 */
import { type ReactNode, use, useRef, useState } from 'react'
import { BLEND_MODE_LABELS, BLEND_MODE_MENU } from '../../../shared/design/blend-modes.ts'
import type { Rgba } from '../../../shared/design/color.ts'
import type { ContrastCategory } from '../../../shared/design/contrast.ts'
import {
  changePaintType,
  isGradient,
  isMedia,
  PAINT_TYPES,
  type PaintType,
  type PickerPaint,
} from '../../../shared/design/paint.ts'
import { parseCssColor } from '../../../shared/design/parse-color.ts'
import { useT } from '../../boot/locale.ts'
import { IconButton, ToggleIconButton } from '../basic/Button.tsx'
import { EmptyState } from '../basic/Small.tsx'
import { Tabs } from '../basic/Tabs.tsx'
import { Icon } from '../icons/Icon.tsx'
import type { IconName } from '../icons/icons.ts'
import { moveFocusByKey } from '../lists/roving-focus.ts'
import { MenuButton } from '../menus/MenuButton.tsx'
import { Popover, type PopoverProps } from '../overlay/Popover.tsx'
import { tooltipProps } from '../overlay/Tooltip.tsx'
import { ColorFields, type ColorModel, type ColorVariable } from './ColorFields.tsx'
import { ContrastRow, useContrastCheck } from './ContrastRow.tsx'
import { preferredColorFormat, saveColorFormat } from './color-format.ts'
import './color.css'
import {
  HueSlider,
  OpacitySlider,
  SaturationBrightnessSquare,
  useScrollToAdjustColor,
} from './ColorSquare.tsx'
import { GradientEditor } from './GradientEditor.tsx'
import { ImagePaintEditor, type MediaInputs } from './ImagePaintEditor.tsx'
import { type PatternInputs, PatternPaintEditor } from './PatternPaintEditor.tsx'
import { SwatchPicker, type SwatchSet } from './SwatchPicker.tsx'
import { ScreenColorConverter } from './screen-color.ts'
import { type GradientStopSelection, type OnPaint, type PaintEdit, usePaintEdit } from './use-paint-edit.ts'

/** The kinds of paint that the picker offers. All types of gradients share one entry. */
export const PAINT_TABS = [
  { id: 'solid', label: 'Solid', icon: '24.paint.solid', types: ['SOLID'] },
  {
    id: 'gradient',
    label: 'Gradient',
    icon: '24.paint.gradient',
    types: PAINT_TYPES.filter((type) => isGradient({ type })),
  },
  { id: 'pattern', label: 'Pattern', icon: '24.paint.pattern', types: ['PATTERN'] },
  { id: 'image', label: 'Image', icon: '24.paint.image', types: ['IMAGE'] },
  { id: 'video', label: 'Video', icon: '24.paint.video', types: ['VIDEO'] },
] as const satisfies readonly { id: string; label: string; icon: IconName; types: readonly PaintType[] }[]

/**
 * Finds the entry for a type, so that a radial and a linear gradient both lead to "Gradient". A
 * type that no entry lists counts as solid.
 */
export const paintTabOf = (type: PaintType) =>
  PAINT_TABS.find(({ types }) => (types as readonly PaintType[]).includes(type)) ?? PAINT_TABS[0]

export interface ColorPickerProps
  extends MediaInputs,
    GradientStopSelection,
    Pick<
      PopoverProps,
      'anchor' | 'placement' | 'static' | 'offsetX' | 'headerActions' | 'ignore' | 'onClose'
    > {
  value: PickerPaint
  /**
   * The types that the user can switch to, by default all of them. An entry of `PAINT_TABS` is
   * left out if none of its types is listed here.
   */
  paintTypes?: readonly PaintType[]
  /**
   * Whether only a colour is edited, such as that of a shadow. The controls for paint type and blend mode are then
   * hidden.
   */
  plain?: boolean
  onChange: OnPaint
  /** Called when the user cancels a drag. Without it, `onChange` receives the original paint again. */
  onCancel?: () => void
  documentColors?: readonly string[]
  swatchSets?: readonly SwatchSet[]
  /**
   * The chosen set, if the caller controls it. Otherwise the picker remembers the choice itself.
   * `colorModel` works the same way.
   */
  swatchSet?: string
  onSwatchSetChange?: (id: string) => void
  colorModel?: ColorModel
  onColorModelChange?: (model: ColorModel) => void
  colorVariables?: readonly ColorVariable[]
  onPickVariable?: (id: string) => void
  /** The colour behind the edited layer, to check the contrast. Without it, there is no contrast check. */
  contrastBackground?: Rgba
  contrastCategory?: ContrastCategory | 'mixed'
  /**
   * Content of the "Libraries" tab. Without it, the tab shows an empty state.
   */
  libraries?: ReactNode
  /** Whether the picker opens with its "Libraries" tab, because the current colour comes from a library. */
  startInLibraries?: boolean
  /**
   * Called when the user chooses "Shader", with the element of the popover that contains the
   * button. Without it, the button isn't offered.
   */
  onShaders?: (popover: Element | null) => void
  /** The controls of a shader, shown instead of those for the paint. */
  shader?: ReactNode
  pattern?: PatternInputs
  /**
   * Rotates the gradient by 90°. The picker can't do this itself, because it doesn't know the gradient's position in
   * the layer.
   */
  onRotateGradient?: () => void
}

/**
 * The picker for a fill, stroke or other colour. It reports previews while the user drags, and the final paint once at
 * the end.
 */
export function ColorPicker(props: ColorPickerProps) {
  const t = useT()
  // `startInLibraries` counts only when the picker is first rendered. Changing it later doesn't
  // switch the tab.
  const [tab, setTab] = useState(props.startInLibraries ? 'libraries' : 'custom')
  // Created above the tabs, because `CustomPaintEditor` is unmounted while "Libraries" is open and
  // would lose it.
  const edit = usePaintEdit(props.value, props.onChange, props.onCancel, props)
  const { anchor, placement = 'left', offsetX, headerActions, ignore, onClose } = props
  return (
    <Popover
      anchor={anchor}
      placement={placement}
      offsetX={offsetX}
      headerActions={headerActions}
      ignore={ignore}
      onClose={onClose}
      static={props.static}
      width={240}
      label={t('Color picker')}
      header={
        <Tabs
          label={t('Color source')}
          value={tab}
          onChange={setTab}
          tabs={[
            { value: 'custom', label: t('Custom') },
            { value: 'libraries', label: t('Libraries') },
          ]}
        />
      }
    >
      <div data-ds="ColorPicker" className="ds-picker">
        {tab === 'custom' ? (
          <CustomPaintEditor {...props} edit={edit} />
        ) : (
          (props.libraries ?? (
            <EmptyState
              icon="24.library"
              title={t('No libraries')}
              body={t('Colors and styles from your libraries show here.')}
            />
          ))
        )}
      </div>
    </Popover>
  )
}

type BodyProps = ColorPickerProps & { edit: PaintEdit }

/**
 * Shows the row of paint types and, below it, the editor that fits the paint. Its state starts
 * afresh whenever the user returns from the "Libraries" tab.
 */
function CustomPaintEditor(props: BodyProps) {
  const { edit, value, shader, paintTypes = PAINT_TYPES } = props
  // Passed as a function, so React calls it only for the first render.
  const [ownModel, setOwnModel] = useState<ColorModel>(preferredColorFormat)
  const [ownSet, setOwnSet] = useState('page')
  // Kept here because the toggle is in `PaintTypeRow`, while the result shows in
  // `SolidColorEditor`.
  const [checking, setChecking] = useState(false)
  // The rectangle next to which the picker for a gradient stop opens, or null while that picker is
  // closed.
  const [stopAnchor, setStopAnchor] = useState<DOMRect | null>(null)
  // Values from the caller win over the picker's own. The own values are updated either way, and
  // the object is also handed to the picker for a gradient stop, so both pickers use the same
  // format and swatch set.
  const shared = {
    colorModel: props.colorModel ?? ownModel,
    onColorModelChange(model: ColorModel) {
      setOwnModel(model)
      // Saved as the preferred format even if the caller controls the current one.
      saveColorFormat(model)
      props.onColorModelChange?.(model)
    },
    swatchSet: props.swatchSet ?? ownSet,
    onSwatchSetChange(id: string) {
      setOwnSet(id)
      props.onSwatchSetChange?.(id)
    },
  }
  // Switching the type is a single final change, without previews.
  const setType = (type: PaintType) =>
    edit.send(changePaintType(value, type), { final: true, source: 'pick' })
  // Undefined if the paint isn't a gradient or has no stop at the selected index.
  const stop = isGradient(value) ? value.stops?.[edit.stop] : undefined
  // when no gradient stop is selected, close the stop's colour picker. Otherwise it would open by itself for the next
  // selected stop
  if (stopAnchor && !stop) setStopAnchor(null)
  // A shader's controls take the place of every paint editor. Without a shader, the paint's type
  // decides, and whatever is neither gradient, media nor pattern gets the solid editor. The nested
  // picker always receives a solid paint, so it finds no stop of its own and can't open a further
  // picker. It is also `plain`, as a stop has neither a paint type nor a blend mode.
  return (
    <>
      {!props.plain && (
        <PaintTypeRow
          {...props}
          types={paintTypes}
          setType={setType}
          checking={checking}
          setChecking={setChecking}
        />
      )}
      {shader ??
        (isGradient(value) ? (
          <GradientEditor
            edit={edit}
            types={paintTypes}
            onType={setType}
            onStopColor={setStopAnchor}
            onRotate={props.onRotateGradient}
          />
        ) : isMedia(value) ? (
          <ImagePaintEditor {...props} />
        ) : value.type === 'PATTERN' ? (
          <PatternPaintEditor edit={edit} pattern={props.pattern} />
        ) : (
          <SolidColorEditor {...props} {...shared} checking={checking} />
        ))}
      {!shader && stop && stopAnchor && (
        <ColorPicker
          {...shared}
          anchor={stopAnchor}
          placement="left-of-panel"
          value={{ type: 'SOLID', color: { ...stop.color, a: 1 }, opacity: stop.color.a }}
          plain
          documentColors={props.documentColors}
          swatchSets={props.swatchSets}
          onChange={(paint, info) => {
            // A solid paint keeps its opacity apart from its colour, whereas a stop keeps it in
            // the colour's alpha. A stop with alpha 0.4 is therefore handed over as an opaque
            // colour with opacity 0.4, and the two are joined again here.
            const color = { ...(paint.color ?? stop.color), a: paint.opacity ?? 1 }
            const stops = value.stops?.map((one, at) => (at === edit.stop ? { ...one, color } : one))
            // Passes `info` on unchanged, so a preview in the nested picker remains a preview for
            // the whole gradient.
            edit.send({ ...value, stops }, info)
          }}
          onCancel={props.onCancel}
          onClose={() => setStopAnchor(null)}
        />
      )}
    </>
  )
}

interface TypeRowProps extends BodyProps {
  types: readonly PaintType[]
  setType: (type: PaintType) => void
  checking: boolean
  setChecking: (on: boolean) => void
}

function PaintTypeRow({ edit, value, types, setType, shader, onShaders, ...props }: TypeRowProps) {
  const t = useT()
  // Used to find the surrounding popover for `onShaders`.
  const row = useRef<HTMLDivElement>(null)
  const current = paintTabOf(value.type)
  // One permitted type is enough for an entry to appear.
  const offered = PAINT_TABS.filter((tab) => tab.types.some((type) => types.includes(type)))
  // The contrast can be worked out only for a single colour in front of a known background.
  const canCheck = value.type === 'SOLID' && props.contrastBackground !== undefined
  // A paint without a blend mode is treated as normal, so that the menu has an entry to mark.
  const blend = value.blendMode ?? 'NORMAL'
  // Builds one button of the radio group, for paint types and the shader alike. Only the checked
  // button is a tab stop; arrow keys reach the others.
  const radio = (name: string, icon: IconName, checked: boolean, onClick: () => void, tooltip = name) => (
    <button
      key={name}
      type="button"
      role="radio"
      aria-checked={checked}
      aria-label={name}
      tabIndex={checked ? 0 : -1}
      className="ds-segment"
      onClick={onClick}
      {...tooltipProps(tooltip)}
    >
      <Icon name={icon} />
    </button>
  )
  // The group of types is left out if there is nothing to choose between. The shader counts as a
  // choice: with solid as the only paint type, 1 + 1 = 2 buttons are shown.
  return (
    <div ref={row} className="ds-picker-row">
      {offered.length + (onShaders ? 1 : 0) > 1 && (
        <div
          role="radiogroup"
          aria-label={t('Fill type')}
          className="ds-picker-types"
          // arrow keys only move the focus, because selecting each paint type on the way would add many undo steps
          onKeyDown={(event) => moveFocusByKey(event, '[role="radio"]', () => true, 'horizontal')}
        >
          {offered.map((tab) =>
            radio(t(tab.label), tab.icon, !shader && tab === current, () => {
              // An entry can cover several types, so this takes the first one that is permitted.
              const first = tab.types.find((type) => types.includes(type))
              // Clicking the current entry does nothing, or a gradient of another type would turn
              // into the first one. While a shader is shown, the same click does count, since it
              // leads back to the paint.
              if (first && (shader || tab !== current)) setType(first)
            }),
          )}
          {onShaders &&
            radio(
              t('Shader'),
              '24.shader.small',
              Boolean(shader),
              () => onShaders(row.current?.closest('[data-ds="Popover"]') ?? null),
              t('Shader (Beta)'),
            )}
        </div>
      )}
      <span className="ds-picker-end">
        {canCheck && (
          <ToggleIconButton
            icon="24.contrast"
            label={t('Check color contrast')}
            pressed={props.checking}
            onPressedChange={props.setChecking}
          />
        )}
        <MenuButton
          label={t('Blend mode')}
          tooltip
          align="end"
          entries={BLEND_MODE_MENU.map((mode) =>
            mode === '-'
              ? mode
              : { id: mode, label: t(BLEND_MODE_LABELS[mode] ?? mode), checked: mode === blend, radio: true },
          )}
          onSelect={(blendMode) => edit.send({ ...value, blendMode }, { final: true, source: 'pick' })}
        >
          <Icon name={blend === 'NORMAL' ? '24.blendmode.small' : '24.blendmode.active.small'} />
        </MenuButton>
      </span>
    </div>
  )
}

interface SolidBodyProps extends BodyProps {
  checking: boolean
  colorModel: ColorModel
  onColorModelChange: (model: ColorModel) => void
  swatchSet: string
  onSwatchSetChange: (id: string) => void
}

/**
 * The part of the browser's `EyeDropper` that is used here. The promise is rejected if the user
 * cancels.
 */
interface ScreenSampler {
  open(): Promise<{ sRGBHex: string }>
}

/**
 * Edits a single colour through the square, the sliders, the text fields and the swatches. All of
 * them work on the same `edit`, so a change in one shows in the others.
 */
function SolidColorEditor({ edit, ...props }: SolidBodyProps) {
  const t = useT()
  // Scrolling adjusts the colour over the square and sliders. The text fields and swatches lie
  // outside this element.
  const area = useRef<HTMLDivElement>(null)
  // Set by the contrast row and drawn by the square, so it is kept in their common parent.
  const [offered, setOffered] = useState<Rgba | null>(null)
  useScrollToAdjustColor(area, edit)
  // The hook is called on every render, as React requires, and is told through `checking` whether
  // the check is on. Without a result, both the contrast row and the lines in the square are
  // absent.
  const check = useContrastCheck(
    edit,
    props.contrastBackground,
    props.contrastCategory ?? 'normalText',
    props.checking,
  )
  const fromScreen = use(ScreenColorConverter)
  // Not every browser has this. Where it is undefined, the button is disabled and `sample` does
  // nothing.
  const { EyeDropper } = window as { EyeDropper?: new () => ScreenSampler }
  const sample = () =>
    EyeDropper &&
    new EyeDropper().open().then(
      ({ sRGBHex }) => {
        const color = parseCssColor(sRGBHex)
        // A colour on the screen carries no opacity of its own, so the current alpha is kept.
        if (color) edit.setColor({ ...fromScreen(color), a: edit.color.a }, { final: true, source: 'pick' })
      },
      () => {}, // the user pressed Escape
    )
  return (
    <>
      {check && <ContrastRow edit={edit} check={check} onOffer={setOffered} />}
      <div ref={area} className="ds-picker-area">
        <SaturationBrightnessSquare edit={edit} lines={check?.lines} offered={offered} />
        <div className="ds-picker-sliders">
          <IconButton
            icon="24.eyedropper.small"
            label={t('Sample color')}
            disabled={!EyeDropper}
            onClick={sample}
          />
          <div>
            <HueSlider edit={edit} />
            <OpacitySlider edit={edit} />
          </div>
        </div>
      </div>
      <ColorFields
        edit={edit}
        model={props.colorModel}
        onModel={props.onColorModelChange}
        variables={props.colorVariables}
        onPickVariable={props.onPickVariable}
      />
      <SwatchPicker
        edit={edit}
        sets={props.swatchSets ?? []}
        documentColors={props.documentColors ?? []}
        chosen={props.swatchSet}
        onChoose={props.onSwatchSetChange}
      />
    </>
  )
}
