import { useEffect, useRef, useState } from 'react'
import type { LibraryAsset } from '../../../../shared/store/index.ts'
import { Checkbox, useT } from '../../../design/index.ts'
import { LibraryAssetPreview, LocalAssetPreview } from '../../components/asset-previews.tsx'
import { isComponentKind } from '../../libraries/library-copies.ts'
import type { PublishPlan } from '../../libraries/publishing/publish-plan.ts'

/**
 * Number of rows that appear together with the dialog. Long lists are drawn over several frames, so that the dialog
 * opens at once.
 */
const INITIAL_ROWS = 40
/** Number of rows that each further animation frame adds. */
const ROWS_PER_FRAME = 60

export interface ChangeRow {
  key: string
  name: string
  kind: string
  status: 'created' | 'modified' | 'removed' | 'moved'
  /** Id of the component, style or variable in this file. Missing if it was deleted or moved to another library. */
  node?: string
  /** The last published version of an asset that this file no longer contains. */
  asset?: LibraryAsset
  errors: string[]
  note?: string
}

const STATUS = { created: 'Added', modified: 'Changed', removed: 'Removed', moved: 'Moved' }
const GROUPS: readonly [title: string, has: (row: ChangeRow) => boolean][] = [
  ['Components', ({ kind }) => isComponentKind(kind)],
  ['Styles', ({ kind }) => kind === 'STYLE'],
  ['Variable collections', ({ kind }) => kind === 'VARIABLE_COLLECTION'],
  ['Variables', ({ kind }) => kind === 'VARIABLE'],
]

/** Returns how many of `total` rows to draw now. The number grows with each animation frame until all are drawn. */
function useProgressiveRowCount(total: number): number {
  const [count, setCount] = useState(INITIAL_ROWS)
  useEffect(() => {
    if (count >= total) return
    const frame = requestAnimationFrame(() => setCount(count + ROWS_PER_FRAME))
    return () => cancelAnimationFrame(frame)
  }, [count, total])
  return Math.min(count, total)
}

/**
 * Tracks whether Shift is held, for selecting a range of rows. The returned ref is up to date even if Shift was pressed
 * outside the list.
 */
function useShiftPressedRef() {
  const held = useRef(false)
  useEffect(() => {
    const follow = (event: KeyboardEvent | PointerEvent) => void (held.current = event.shiftKey)
    const types = ['keydown', 'keyup', 'pointerdown'] as const
    for (const type of types) window.addEventListener(type, follow, true)
    return () => {
      for (const type of types) window.removeEventListener(type, follow, true)
    }
  }, [])
  return held
}

interface ChangeListProps {
  rows: readonly ChangeRow[]
  selected: ReadonlySet<string>
  plan: PublishPlan
  onSelect: (selected: ReadonlySet<string>) => void
}

export function ChangeList({ rows, selected, plan, onSelect }: ChangeListProps) {
  const t = useT()
  const shift = useShiftPressedRef()
  const last = useRef<string | null>(null)
  const groups = GROUPS.map(([title, has]) => ({ title, rows: rows.filter(has) }))
  const ordered = groups.flatMap((group) => group.rows)
  const isRequired = ({ key, status }: ChangeRow) => status !== 'removed' && plan.usedBy.has(key)
  const isFixed = (row: ChangeRow) => row.status === 'moved' || isRequired(row) || row.errors.length > 0
  const toggleRow = (row: ChangeRow, on: boolean) => {
    const next = new Set(selected)
    const from = shift.current ? ordered.findIndex(({ key }) => key === last.current) : -1
    const to = ordered.indexOf(row)
    const some = from < 0 ? [row] : ordered.slice(Math.min(from, to), Math.max(from, to) + 1)
    for (const each of some) {
      if (each !== row && isFixed(each)) continue
      if (on) next.add(each.key)
      else next.delete(each.key)
    }
    last.current = row.key
    onSelect(next)
  }
  let left = useProgressiveRowCount(ordered.length)
  return groups.map(({ title, rows: group }) => {
    const drawn = group.slice(0, left)
    left -= drawn.length
    if (group.length === 0) return null
    return (
      <section key={title}>
        <h3>{`${t(title)} (${group.length})`}</h3>
        <ul>
          {drawn.map((row) => {
            const { key, name, status, node, kind, asset, errors, note } = row
            const users = plan.usedBy.get(key)
            const isLocked = isFixed(row)
            return (
              <li
                key={key}
                className="library-row"
                data-change={name}
                data-status={status}
                data-locked={isLocked ? '' : undefined}
              >
                <Checkbox
                  hideLabel
                  label={name}
                  checked={status === 'moved' || selected.has(key) || plan.chosen.has(key)}
                  disabled={isLocked}
                  onChange={(on) => toggleRow(row, on)}
                />
                <span className="library-asset" data-small="">
                  {node ? (
                    <LocalAssetPreview node={node} kind={kind} size={40} />
                  ) : (
                    asset && <LibraryAssetPreview asset={asset} size={40} />
                  )}
                </span>
                <span className="library-row-name">
                  <strong>{name}</strong>
                  {errors.map((line) => (
                    <small key={line} className="library-error">
                      {line}
                    </small>
                  ))}
                  {note && <small>{note}</small>}
                  {users && <small>{t('Used by {names}', { names: users.join(', ') })}</small>}
                </span>
                <span className="library-status">{t(STATUS[status])}</span>
              </li>
            )
          })}
        </ul>
      </section>
    )
  })
}
