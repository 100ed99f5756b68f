/*
 * Shows a settings bar for the pencil or the brush, depending on the tool in the store. Both bars
 * share `InkFields` for colour and weight, and add their own controls: stroke style for the
 * pencil, a picker for the brush. Values come from the store of `drawToolsOf` and go back through
 * its setters, so the components keep only the state of their popovers and the suggested ink
 * colour. Each popover is placed by `popoverPositionAboveToolbar` when its button is clicked.
 */
import { useEffect, useState } from 'react'
import { hexWithoutHash, rgbToHex } from '../../../../shared/design/color.ts'
import { DYNAMIC_STROKE_RANGES, type DynamicStroke } from '../../../../shared/look/option-ranges.ts'
import type { Color } from '../../../../shared/schema/index.ts'
import {
  ColorPicker,
  Icon,
  IconButton,
  NumericInput,
  Popover,
  SegmentedControl,
  Slider,
  Swatch,
  Toolbar,
  ToolbarDivider,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import { useEditor, useStoreSlice, useTopic } from '../../controller/hooks.ts'
import { mostUsedPageColors } from '../../panel/colors/collect-colors.ts'
import { createExponentialScale } from '../../panel/effects/model.ts'
import { BrushPickerPopover, BrushPreview } from '../../panel/strokes/BrushRows.tsx'
import { brushLabel } from '../../panel/strokes/brushes.ts'
import { chooseBrush, drawToolsOf, type Ink, setBrushSettings, setPencilSettings } from './draw-tools.ts'
import './draw.css'

/** The settings of the pencil or brush, in a bar above the toolbar. */
export function DrawToolSettings() {
  const ed = useEditor()
  const tool = useTopic(ed.store, 'tool', (store) => store.tool)
  if (tool === 'PENCIL') return <PencilBar />
  return tool === 'BRUSH' ? <BrushBar /> : null
}

/** Position of a popover. It is aligned with the button that opens it, but is shown above the whole bar. */
interface PopoverPosition {
  /**
   * The button that opened the popover. It is passed on as an element to ignore, next to the
   * anchor.
   */
  ignore: Element
  anchor: DOMRect
}
function popoverPositionAboveToolbar(button: Element): PopoverPosition {
  const { left, width } = button.getBoundingClientRect()
  // Left and width come from the button, top and height from the bar. A button outside a toolbar
  // serves as its own bar.
  const bar = (button.closest('.ds-toolbar') ?? button).getBoundingClientRect()
  return { ignore: button, anchor: new DOMRect(left, bar.top, width, bar.height) }
}

/** Maximum stroke weight that the slider can set, in px. Users can type larger values. */
const MAX_SLIDER_WEIGHT = 100
/**
 * Converts between weight and slider position, both from 1 to 100. A larger typed weight, such as
 * 250, is clamped for the slider only, so its handle rests at the end while the field still shows
 * 250.
 */
const weightCurve = createExponentialScale(1, MAX_SLIDER_WEIGHT)

/**
 * Returns the colour for a stroke that starts at the pointer, if the user hasn't chosen one. The engine then uses a
 * colour that is visible on the background.
 */
function useContrastingInkColor(isEnabled: boolean): Color {
  const { engine, canvas } = useEditor()
  // Until the pointer first moves over the canvas, the colour at the centre of the view is used.
  // One channel is enough to keep, since the result is a grey with equal channels.
  const [tone, setTone] = useState(() => engine.inkAt(engine.viewCenter()).r)
  useEffect(() => {
    // With a chosen colour there is no listener, so moving the pointer causes no renders here.
    if (!canvas || !isEnabled) return
    // The offsets are relative to the canvas, and the engine converts them to a position in the
    // document.
    const follow = ({ offsetX, offsetY }: PointerEvent) =>
      setTone(engine.inkAt(engine.screenToWorld(offsetX, offsetY)).r)
    canvas.addEventListener('pointermove', follow)
    return () => canvas.removeEventListener('pointermove', follow)
  }, [engine, canvas, isEnabled])
  return { r: tone, g: tone, b: tone, a: 1 }
}

/**
 * Reports only what changed: the weight alone, or colour and opacity together. The colour's alpha
 * is kept at 1, because `opacity` carries the transparency.
 */
function InkFields({
  color: chosen,
  opacity,
  weight,
  onChange,
}: Ink & { onChange: (ink: Partial<Ink>) => void }) {
  const t = useT()
  const ed = useEditor()
  // The hook is called even when a colour is chosen, as React needs the same hooks in each render;
  // the flag merely switches its listener off.
  const seen = useContrastingInkColor(chosen === null)
  const color = chosen ?? seen
  // The page's colours are collected when the picker opens and stay the same until it closes, so
  // the list doesn't shift while the user is choosing.
  const [picker, setPicker] = useState<(PopoverPosition & { colors: string[] }) | null>(null)
  const hex = rgbToHex(color)
  return (
    <>
      <button
        type="button"
        className="draw-color"
        aria-label={t('Solid color hex: {hex}', { hex: hexWithoutHash(hex).toUpperCase() })}
        aria-expanded={picker !== null}
        onClick={({ currentTarget }) =>
          setPicker(
            picker ? null : { ...popoverPositionAboveToolbar(currentTarget), colors: mostUsedPageColors(ed) },
          )
        }
        {...tooltipProps(t('Color'), undefined, 'top')}
      >
        <Swatch color={hex} opacity={opacity * 100} shape="round" size={20} />
      </button>
      {picker && (
        <ColorPicker
          anchor={picker.anchor}
          ignore={picker.ignore}
          placement="top"
          value={{ type: 'SOLID', color: { ...color, a: 1 }, opacity }}
          plain
          documentColors={picker.colors}
          onChange={(paint) =>
            onChange({ color: { ...(paint.color ?? color), a: 1 }, opacity: paint.opacity ?? 1 })
          }
          onClose={() => setPicker(null)}
        />
      )}
      <NumericInput
        label={t('Weight')}
        className="draw-weight"
        prefix="24.stroke.weight"
        value={weight}
        min={0.1}
        max={1000}
        onChange={(next) => onChange({ weight: next })}
      />
      <Slider
        label={t('{name} slider', { name: t('Weight') })}
        className="draw-slider"
        value={weightCurve.fromValue(Math.min(MAX_SLIDER_WEIGHT, weight))}
        min={1}
        max={MAX_SLIDER_WEIGHT}
        step={0.01}
        onChange={(position) => {
          // Weights below 10 are rounded to one decimal and others to whole numbers: 3.14 becomes
          // 3.1, and 42.4 becomes 42.
          const next = weightCurve.toValue(position)
          onChange({ weight: next < 10 ? Math.round(next * 10) / 10 : Math.round(next) })
        }}
      />
    </>
  )
}

/**
 * `max` is the limit of the slider. The number field next to it takes its limit from
 * `DYNAMIC_STROKE_RANGES` instead.
 */
const DYNAMIC_STROKE_FIELDS = [
  { id: 'frequency', label: 'Frequency', max: DYNAMIC_STROKE_RANGES.frequency[1], step: 0.1 },
  { id: 'wiggle', label: 'Wiggle', max: 50, step: 0.5 },
  { id: 'smoothen', label: 'Smoothen', max: 1, step: 0.01 },
] as const satisfies readonly { id: keyof DynamicStroke; label: string; max: number; step: number }[]

function PencilBar() {
  const t = useT()
  const ed = useEditor()
  const pencil = useStoreSlice(drawToolsOf(ed), ({ settings }) => settings.pencil)
  // Position of the popover with the dynamic stroke settings, or null while it is closed.
  const [waves, setWaves] = useState<PopoverPosition | null>(null)
  return (
    <Toolbar secondary label={t('Pencil settings')} className="draw-bar">
      <InkFields {...pencil} onChange={(ink) => setPencilSettings(ed, ink)} />
      <ToolbarDivider />
      <SegmentedControl
        label={t('Stroke style')}
        tone="toolbar"
        value={pencil.kind}
        options={[
          { value: 'BASIC', label: t('Basic') },
          { value: 'DYNAMIC', label: t('Dynamic') },
        ]}
        onChange={(kind) => setPencilSettings(ed, { kind })}
      />
      {pencil.kind === 'DYNAMIC' && (
        <IconButton
          icon="24.adjust.small"
          label={t('Dynamic stroke settings')}
          aria-expanded={waves !== null}
          onClick={({ currentTarget }) => setWaves(waves ? null : popoverPositionAboveToolbar(currentTarget))}
        />
      )}
      {waves && pencil.kind === 'DYNAMIC' && (
        <Popover
          {...waves}
          placement="top"
          title={t('Dynamic stroke')}
          width={260}
          onClose={() => setWaves(null)}
        >
          <div className="draw-waves">
            {DYNAMIC_STROKE_FIELDS.map(({ id, label, max, step }) => {
              // Slider and number field get the same props, so they show and set the same value.
              // The field then overrides `max`, which works only because its own `max` comes after
              // the spread.
              const shared = {
                min: DYNAMIC_STROKE_RANGES[id][0],
                max,
                step,
                value: pencil.dynamic[id],
                // Sends only the field that was moved, not the whole dynamic setting.
                onChange: (next: number) => setPencilSettings(ed, { dynamic: { [id]: next } }),
              }
              return (
                <div key={id}>
                  <span>{t(label)}</span>
                  <Slider label={t('{name} slider', { name: t(label) })} {...shared} />
                  <NumericInput label={t(label)} {...shared} max={DYNAMIC_STROKE_RANGES[id][1]} />
                </div>
              )
            })}
          </div>
        </Popover>
      )}
    </Toolbar>
  )
}

function BrushBar() {
  const t = useT()
  const ed = useEditor()
  // Takes the whole state, because the bar needs both the chosen brush and the brush's ink
  // settings.
  const { brush: entry, settings } = useStoreSlice(drawToolsOf(ed), (state) => state)
  const [menu, setMenu] = useState<PopoverPosition | null>(null)
  return (
    <Toolbar secondary label={t('Brush settings')} className="draw-bar">
      <InkFields {...settings.brush} onChange={(ink) => setBrushSettings(ed, ink)} />
      <ToolbarDivider />
      <button
        type="button"
        className="brush-button"
        aria-label={t('Brush')}
        aria-haspopup="listbox"
        aria-expanded={menu !== null}
        onClick={({ currentTarget }) => setMenu(menu ? null : popoverPositionAboveToolbar(currentTarget))}
      >
        <BrushPreview entry={entry} />
        <span className="variable-name">{brushLabel(entry)}</span>
        <Icon name="16.chevron.down" />
      </button>
      {menu && (
        <BrushPickerPopover
          {...menu}
          placement="top"
          current={entry}
          onPick={(next) => {
            // After a pick, the menu closes and focus returns to the canvas, so that the next key
            // press goes there and not to the picker. Closing without a pick leaves the focus
            // alone.
            chooseBrush(ed, next)
            setMenu(null)
            ed.focusCanvas()
          }}
          onClose={() => setMenu(null)}
        />
      )}
    </Toolbar>
  )
}
