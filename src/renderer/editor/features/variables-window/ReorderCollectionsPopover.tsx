/*
 * Lists the collections and lets the user reorder them by dragging a row, with arrow buttons, or
 * by sorting them by name. Each way writes the new order to the document at once, and the list is
 * drawn from the collections that `useLocalAssets` returns. During a drag, only the marked row
 * changes; the move itself happens on the drop.
 */
import { type PointerEvent, useState } from 'react'
import { Button, IconButton, Popover, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { useLocalAssets } from '../../panel/variables/pills.tsx'
import { moveCollection, sortCollectionsByName } from '../../variables/index.ts'
import { trackDrag } from './drag.ts'

export function ReorderCollectionsPopover({ anchor, onClose }: { anchor: DOMRect; onClose: () => void }) {
  const t = useT()
  const ed = useEditor()
  const { collections } = useLocalAssets()
  const [over, setOver] = useState<number | null>(null)
  const drag = (event: PointerEvent, id: string) => {
    // Only the main mouse button starts a drag. A press on an arrow button is left alone, so that
    // it stays a plain click.
    if (event.button !== 0 || (event.target as Element).closest('button')) return
    // The target is kept in a variable next to the state, because `end` belongs to the render in
    // which the drag began and would still see the old value of `over`.
    let target: number | null = null
    trackDrag(event, {
      move(_x, _y, under) {
        // The attribute holds the row's index as text. "0" is a non-empty string and thus truthy,
        // so the first row is a valid target. Outside the rows, the target is null.
        const row = under?.closest('[data-reorder]')?.getAttribute('data-reorder')
        target = row ? Number(row) : null
        setOver(target)
      },
      end(dropped) {
        setOver(null)
        // Nothing moves if the drag was broken off or ended outside the list. The test against
        // null lets index 0 through.
        if (dropped && target !== null) moveCollection(ed, id, target)
      },
    })
  }
  return (
    <Popover
      anchor={anchor}
      onClose={onClose}
      width={260}
      placement="bottom-start"
      title={t('Reorder collections')}
    >
      <ol className="variables-reorder">
        {collections.map(({ id, name }, i) => (
          <li
            key={id}
            data-reorder={i}
            data-over={over === i ? '' : undefined}
            onPointerDown={(event) => drag(event, id)}
          >
            <span>{name}</span>
            <IconButton
              icon="16.arrow.up"
              label={t('Move {name} up', { name })}
              disabled={i === 0}
              onClick={() => moveCollection(ed, id, i - 1)}
            />
            <IconButton
              icon="16.arrow.down"
              label={t('Move {name} down', { name })}
              disabled={i === collections.length - 1}
              onClick={() => moveCollection(ed, id, i + 1)}
            />
          </li>
        ))}
      </ol>
      <footer className="variables-reorder-end">
        <Button onClick={() => sortCollectionsByName(ed)}>{t('Sort A to Z')}</Button>
      </footer>
    </Popover>
  )
}
