import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { hexToRgba, hexWithoutHash, rgbToHex } from '../../../../shared/design/color.ts'
import { tp } from '../../../../shared/i18n/index.ts'
import { Button, ColorInput, Icon, IconButton, PanelSection, Swatch, useT } from '../../../design/index.ts'
import { idsKey, useEditor, useVisibleColorsVersion } from '../../controller/hooks.ts'
import { paintSwatchCss } from '../../images/paints.ts'
import { idsOf } from '../mixed.ts'
import { paintTypeLabel, toPercent } from '../paints/PaintRow.tsx'
import type { SectionProps } from '../places.ts'
import { ALWAYS_CHANGED, type ShownFields } from '../shown-fields.ts'
import { ColorVariablePill, StylePill, useLocalAssets } from '../variables/pills.tsx'
import { cancelSelectionColorEdit, discardPendingColor, writeSelectionColor } from './change-colors.ts'
import {
  type ColorUse,
  canHaveChildren,
  collectColors,
  collectColorsInTurns,
  SELECTION_COLORS_MAX_NODES,
  SELECTION_COLORS_NO_LIMIT,
  type SelectionColor,
  type SelectionColors,
} from './collect-colors.ts'
import './colors.css'

declare module '../places.ts' {
  interface PickTargets {
    /** A colour, with all places in the selected layers that use it. */
    colors: { uses: readonly ColorUse[] }
  }
}

const SELECTION_COLORS_PEEK = 3
/** Up to this many colours are always listed. If there are more, the list can be collapsed. */
const MAX_ALWAYS_LISTED = 8
/** The number of colours that are listed until the user wants to see all of them. */
const MAX_LISTED_AT_FIRST = 16

function selectionColorsLayout(count: number, isOpen: boolean, showAll: boolean) {
  const collapsible = count > MAX_ALWAYS_LISTED
  const rows = !collapsible ? count : !isOpen ? 0 : showAll ? count : Math.min(count, MAX_LISTED_AT_FIRST)
  return { rows, collapsible, peek: collapsible && !isOpen, seeAll: collapsible && isOpen && rows < count }
}

const CLOSED = { open: false, all: false, unlimited: false }

/** Lists all colours of the selected layers and of the layers inside them. Changing a colour changes it everywhere. */
export function SelectionColorsSection({ nodes, onPick }: SectionProps) {
  const t = useT()
  const ed = useEditor()
  const key = idsKey(idsOf(nodes))
  const [view, setView] = useState({ key, ...CLOSED })
  const now = view.key === key ? view : { key, ...CLOSED }
  const set = (change: Partial<typeof CLOSED>) => setView({ ...now, ...change })
  const max = now.unlimited ? SELECTION_COLORS_NO_LIMIT : SELECTION_COLORS_MAX_NODES
  // This counts changes inside the selected layers. Changes to the selected layers themselves render the section
  // anyway.
  const inside = useVisibleColorsVersion(nodes.some(canHaveChildren))
  const found = useSelectionColors(nodes, inside, max, key)
  useEffect(() => () => discardPendingColor(ed), [ed, key])
  const rowOf = useStableRowKeys(key)

  if (!found) return null
  const { show, colors, overLimit } = found
  if (overLimit)
    return (
      <PanelSection title={t('Selection colors')}>
        <div className="selection-colors-more">
          <Button variant="link" onClick={() => set({ unlimited: true })}>
            {t('Show selection colors')}
          </Button>
        </div>
      </PanelSection>
    )
  if (!show || colors.length === 0) return null
  const { rows, collapsible, peek, seeAll } = selectionColorsLayout(colors.length, now.open, now.all)
  return (
    <PanelSection
      title={t('Selection colors')}
      actions={
        collapsible && (
          <>
            {peek && (
              <span aria-hidden className="selection-colors-peek">
                {colors.slice(0, SELECTION_COLORS_PEEK).map((each) => (
                  <Swatch
                    key={each.key}
                    size={14}
                    color={each.gradient ? paintSwatchCss(each.gradient, null) : rgbToHex(each.color)}
                    opacity={each.gradient ? 100 : toPercent(each.opacity)}
                  />
                ))}
                +{colors.length - SELECTION_COLORS_PEEK}
              </span>
            )}
            <button
              type="button"
              className="ds-icon-button"
              aria-label={t('Selection colors')}
              aria-expanded={now.open}
              onClick={() => set({ open: !now.open, all: false })}
            >
              <Icon name={now.open ? '24.chevron.up' : '24.chevron.down'} />
            </button>
          </>
        )
      }
    >
      {rows > 0 && (
        <div className="panel-list">
          {colors.slice(0, rows).map((color) => (
            <ColorRow
              key={rowOf(color)}
              color={color}
              onPick={(anchor) => onPick({ kind: 'colors', uses: color.uses, anchor })}
            />
          ))}
          {seeAll && (
            <Button variant="link" onClick={() => set({ all: true })}>
              {tp(colors.length, 'See all {n} color', 'See all {n} colors')}
            </Button>
          )}
        </div>
      )}
    </PanelSection>
  )
}
SelectionColorsSection.shows = {
  visible: ALWAYS_CHANGED,
  fillPaints: ALWAYS_CHANGED,
  strokePaints: ALWAYS_CHANGED,
} satisfies ShownFields

/**
 * Returns the colours of the selected layers. After a new selection, reading the colours takes several frames. Until it
 * has finished, the result is null. Later changes to the selected layers are shown at once.
 */
function useSelectionColors(
  nodes: readonly NodeRecord[],
  contentVersion: number,
  maxNodes: number,
  selectionKey: string,
): SelectionColors | null {
  const { engine, frameQueue } = useEditor()
  const last = useRef({ selection: '', max: 0 })
  const search = useMemo(() => {
    const known = last.current.selection === selectionKey && last.current.max === maxNodes
    if (known) return { turns: null, found: collectColors(engine, nodes, maxNodes) }
    const turns = collectColorsInTurns(engine, nodes, maxNodes)
    const first = turns.next()
    return { turns, found: first.done ? first.value : null }
    // `contentVersion` is a dependency because it increases when layers inside the selected ones change. `nodes` stays
    // the same in this case.
  }, [engine, nodes, contentVersion, maxNodes, selectionKey])
  const [, redraw] = useState(0)
  useLayoutEffect(() => {
    if (search.found) last.current = { selection: selectionKey, max: maxNodes }
    if (search.found || !search.turns) return
    const { turns } = search
    let leave = () => {}
    const look = () => {
      const turn = turns.next()
      if (!turn.done) leave = frameQueue.add(look)
      else {
        search.found = turn.value
        last.current = { selection: selectionKey, max: maxNodes }
        flushSync(() => redraw((count) => count + 1))
      }
    }
    leave = frameQueue.add(look)
    return () => leave()
  }, [search, frameQueue, selectionKey, maxNodes])
  return search.found
}

/**
 * Returns a function that gives each colour a stable key for its row. While the user changes a colour, it keeps its
 * row, even if its position in the list changes. After a new selection, the same keys are used again.
 */
function useStableRowKeys(selectionKey: string): (color: SelectionColor) => number {
  const rows = useMemo(() => ({ selection: selectionKey, known: new Map<string, number>() }), [selectionKey])
  return ({ uses: [first] }) => {
    const use = first ? [first.guid, first.field, first.index, first.run].join() : ''
    const row = rows.known.get(use) ?? rows.known.size
    rows.known.set(use, row)
    return row
  }
}

function ColorRow({ color: entry, onPick }: { color: SelectionColor; onPick: (anchor: DOMRect) => void }) {
  const t = useT()
  const ed = useEditor()
  const { color, opacity, variable, gradient, uses } = entry
  const style = useLocalAssets().style(entry.style ?? '')
  const hex = rgbToHex(color)
  const kind = gradient && t(paintTypeLabel(gradient))
  return (
    <div className="panel-item" data-color={kind ?? hex} data-uses={uses.length}>
      {style ? (
        <StylePill
          style={style}
          shown={gradient ?? { type: 'SOLID', color, opacity }}
          onOpen={(pill) => onPick(pill.getBoundingClientRect())}
        />
      ) : variable ? (
        <ColorVariablePill
          id={variable}
          color={color}
          opacity={opacity}
          label="Color"
          onOpen={(pill) => onPick(pill.getBoundingClientRect())}
        />
      ) : (
        <ColorInput
          label={t('Color')}
          color={gradient ? paintSwatchCss(gradient, null) : hex}
          opacity={toPercent(opacity)}
          valueLabel={kind}
          swatchLabel={kind ?? t('Solid color hex: {hex}', { hex: hexWithoutHash(hex).toUpperCase() })}
          onColor={(typed, info, percent) => {
            const next = hexToRgba(typed)
            if (next)
              writeSelectionColor(
                ed,
                uses,
                { color: next, ...(percent !== undefined && { opacity: percent / 100 }) },
                info,
              )
          }}
          onOpacity={(percent, info) => writeSelectionColor(ed, uses, { opacity: percent / 100 }, info)}
          onCancel={() => cancelSelectionColorEdit(ed)}
          onSwatchClick={onPick}
        />
      )}
      <span className="panel-item-actions">
        <IconButton
          icon="24.select-matching.small"
          label={t('Select matching layers')}
          onClick={() => ed.engine.setSelection([...new Set(uses.map(({ guid }) => guid))])}
        />
      </span>
    </div>
  )
}
