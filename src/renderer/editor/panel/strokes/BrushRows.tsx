/*
 * Lets users choose a stroke's brush and tune how it follows the path. The rows derive the current
 * brush from the selected layers on each render, and a button opens a popover with a
 * keyboard-operated listbox. A picked entry goes back through `onPick` to the rows, which write it
 * to the layers by their ids and close the popover. The type of the current brush then decides
 * whether direction or scatter fields follow.
 */
import { type KeyboardEvent, useRef, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { SCATTER_STROKE_RANGES, type ScatterStroke } from '../../../../shared/look/option-ranges.ts'
import { Icon, isMixed, Popover, type PopoverProps, SegmentedControl, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { FormRow } from '../Form.tsx'
import { idsOf, mixedValue } from '../mixed.ts'
import {
  BRUSH_MENU_SECTIONS,
  type BrushEntry,
  brushLabel,
  brushPreviewUrl,
  findBrushEntry,
  listBrushSections,
} from './brushes.ts'
import { StrokeNumberRow } from './StrokeNumberRow.tsx'
import {
  applyStrokeBrush,
  scatterSettingsOf,
  setScatterBrushSetting,
  setStretchBrushDirection,
  stretchDirectionOf,
  strokeBrushOf,
} from './stroke-model.ts'
import './strokes.css'

/**
 * Used both for requesting the image and for styling the span, so that the mask is drawn at the
 * size it was made for.
 */
const BRUSH_PREVIEW = { width: 88, height: 20 } as const

/** Sample stroke of a brush, in the current text colour. */
export function BrushPreview({ entry, className }: { entry: BrushEntry | null; className?: string }) {
  const ed = useEditor()
  // Without an entry or an image, `url` is falsy. The span then gets no mask and is marked with
  // `data-empty`.
  const url = entry && brushPreviewUrl(ed, entry, BRUSH_PREVIEW.width, BRUSH_PREVIEW.height)
  return (
    <span
      aria-hidden
      className={`brush-preview ${className ?? ''}`}
      data-empty={url ? undefined : ''}
      style={{ ...BRUSH_PREVIEW, maskImage: url ? `url("${url}")` : undefined }}
    />
  )
}

/**
 * Built-in brushes have a null guid, so comparing guids alone would make all of them equal.
 * `builtin` decides only if both guids are null. If one is null and the other is '1:2', the
 * brushes differ.
 */
const isSameBrush = (a: BrushEntry | null, b: BrushEntry) =>
  a !== null && (a.guid !== null || b.guid !== null ? a.guid === b.guid : a.builtin === b.builtin)

interface BrushMenuProps extends Pick<PopoverProps, 'anchor' | 'placement' | 'ignore'> {
  current: BrushEntry | null
  /**
   * Limits the menu to brushes of one type. If it is left out, all types are listed.
   */
  type?: BrushEntry['type']
  /**
   * Picking doesn't call `onClose`, so a caller that wants the menu to close has to do that here.
   */
  onPick: (entry: BrushEntry) => void
  onClose: () => void
}

export function BrushPickerPopover({
  anchor,
  placement = 'top',
  ignore,
  current,
  type,
  onPick,
  onClose,
}: BrushMenuProps) {
  const t = useT()
  const ed = useEditor()
  // Read once when the menu mounts, so the entries and their indices don't shift under the active
  // option while it is open.
  const [sections] = useState(() => listBrushSections(ed))
  const shown = BRUSH_MENU_SECTIONS.map(({ id, label }) => ({
    id,
    label: t(label),
    entries: sections[id].filter((entry) => !type || entry.type === type),
  })).filter(({ entries }) => entries.length > 0)
  // The groups in one flat list, in the order in which the options are rendered. `active` is an
  // index into it and also into the options found in the DOM, so both orders must stay the same.
  const all = shown.flatMap(({ entries }) => entries)
  // `findIndex` returns -1 if there is no current brush or the type filter has removed it. The
  // first option is active then.
  const [active, setActive] = useState(() =>
    Math.max(
      0,
      all.findIndex((entry) => isSameBrush(current, entry)),
    ),
  )
  const list = useRef<HTMLDivElement>(null)
  // Stops at both ends instead of wrapping around. With 5 entries and the last one active,
  // ArrowDown asks for 5 and gets 4. In an empty list the index becomes -1, no option is found and
  // nothing is focused.
  const focusOption = (to: number) => {
    const next = Math.min(all.length - 1, Math.max(0, to))
    setActive(next)
    const option = list.current?.querySelectorAll<HTMLElement>('[role="option"]')[next]
    // Focusing without scrolling leaves the movement to `scrollIntoView`, which with `nearest`
    // scrolls only if the option isn't fully visible.
    option?.focus({ preventScroll: true })
    option?.scrollIntoView({ block: 'nearest' })
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const entry = all[active]
    if (event.key === 'ArrowDown') focusOption(active + 1)
    else if (event.key === 'ArrowUp') focusOption(active - 1)
    else if (event.key === 'Home') focusOption(0)
    else if (event.key === 'End') focusOption(all.length - 1)
    else if ((event.key === 'Enter' || event.key === ' ') && entry) onPick(entry)
    else return
    // Reached only for handled keys. It keeps the arrows and Space from scrolling the list. Other
    // keys, such as Escape or Tab, bubble on untouched.
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <Popover
      anchor={anchor}
      placement={placement}
      ignore={ignore}
      onClose={onClose}
      width={240}
      label={t('Brush styles')}
    >
      <div
        ref={list}
        role="listbox"
        aria-label={t('Brush styles')}
        className="brush-list"
        onKeyDown={onKeyDown}
      >
        {shown.map(({ id, label, entries }) => (
          <div key={id} role="group" aria-label={label}>
            <h3>{label}</h3>
            {entries.map((entry) => {
              // Found by identity, which works because filtering and flattening keep the same
              // entry objects.
              const at = all.indexOf(entry)
              // The check mark belongs to the current brush, while `active` follows the pointer
              // and the arrow keys.
              const on = isSameBrush(current, entry)
              return (
                <div
                  key={entry.guid ?? entry.builtin}
                  role="option"
                  aria-label={brushLabel(entry)}
                  aria-selected={on}
                  tabIndex={at === active ? 0 : -1}
                  data-autofocus={at === active ? '' : undefined}
                  data-active={at === active ? '' : undefined}
                  className="brush-option"
                  onPointerMove={() => setActive(at)}
                  onClick={() => onPick(entry)}
                >
                  <span className="variable-check">{on && <Icon name="16.check" />}</span>
                  <BrushPreview entry={entry} />
                  <span className="variable-name">{brushLabel(entry)}</span>
                </div>
              )
            })}
          </div>
        ))}
      </div>
    </Popover>
  )
}

/**
 * `id` selects the setting and its range, and the remaining properties are passed to the number
 * row as they are.
 */
const SCATTER_FIELDS = [
  { id: 'gap', label: 'Gap', step: 0.05 },
  { id: 'wiggle', label: 'Wiggle', step: 0.1 },
  { id: 'sizeJitter', label: 'Size jitter', step: 0.05 },
  { id: 'angularJitter', label: 'Angle jitter', unit: '°', step: 1 },
  { id: 'rotation', label: 'Rotation', unit: '°', step: 1 },
] as const satisfies readonly { id: keyof ScatterStroke; label: string; unit?: string; step: number }[]

/** Fields for choosing the brush of a stroke and for how the brush follows the path. */
export function BrushRows({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  // The button that was clicked, which serves as the popover's anchor. Null means that the menu is
  // closed.
  const [menu, setMenu] = useState<Element | null>(null)
  const guid = mixedValue(nodes.map(strokeBrushOf))
  // With different brushes there is no entry, so the button says "Mixed", the menu checks no
  // option, and the direction and scatter rows are left out.
  const entry = isMixed(guid) ? null : findBrushEntry(listBrushSections(ed), guid)
  return (
    <>
      <FormRow label={t('Brush')}>
        <button
          type="button"
          className="brush-button"
          aria-label={t('Brush')}
          aria-haspopup="listbox"
          aria-expanded={menu !== null}
          onClick={(event) => setMenu(menu ? null : event.currentTarget)}
        >
          <BrushPreview entry={entry} />
          <span className="variable-name">{entry ? brushLabel(entry) : t('Mixed')}</span>
          <Icon name="16.chevron.down" />
        </button>
      </FormRow>
      {menu && (
        <BrushPickerPopover
          anchor={menu}
          placement="left-of-panel"
          current={entry}
          onPick={(next) => {
            applyStrokeBrush(ed, refs, next)
            setMenu(null)
          }}
          onClose={() => setMenu(null)}
        />
      )}
      {entry?.type === 'STRETCH' && (
        <FormRow label={t('Direction')}>
          <SegmentedControl<'FORWARD' | 'BACKWARD'>
            fullWidth
            label={t('Direction')}
            value={mixedValue(nodes.map(stretchDirectionOf))}
            options={[
              { value: 'FORWARD', label: t('Forward') },
              { value: 'BACKWARD', label: t('Backward') },
            ]}
            onChange={(direction) => setStretchBrushDirection(ed, refs, direction)}
          />
        </FormRow>
      )}
      {entry?.type === 'SCATTER' &&
        SCATTER_FIELDS.map(({ id, ...field }) => (
          <StrokeNumberRow
            key={id}
            {...field}
            nodes={nodes}
            undoLabel="Brush"
            range={SCATTER_STROKE_RANGES[id]}
            read={(node) => scatterSettingsOf(ed, node)[id]}
            write={(some, value) => setScatterBrushSetting(ed, some, id, value)}
          />
        ))}
    </>
  )
}
