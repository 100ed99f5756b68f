/*
 * Draws the repeats of a single selected transform group as rows that can be dragged, hidden,
 * removed or opened for their settings. Edits name a repeat by its modifier index, while
 * useReorder reports row positions, which are translated before the move. Local state holds the
 * open index with the button that the settings hang from, and the settings show only while that
 * index has a row. Adding and applying also work on a selection of several layers.
 */
import { useState } from 'react'
import { Button, Icon, IconButton, MenuButton, PanelSection, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { refsOf } from '../mixed.ts'
import type { SectionProps } from '../places.ts'
import { useReorder } from '../reorder.ts'
import { RepeatSettings } from './RepeatSettings.tsx'
import {
  addRepeat,
  applyTransforms,
  isTransformGroup,
  moveRepeat,
  removeRepeat,
  repeatIcon,
  repeatLabel,
  repeatsOf,
  setRepeat,
  TRANSFORM_MENU,
} from './repeats.ts'
import '../form.css'

/** The repeats of a transform group. */
export function TransformSection({ nodes }: SectionProps) {
  const t = useT()
  const ed = useEditor()
  // Kept apart from `edited` so that the apply button can serve several groups at once, even when
  // no rows are shown.
  const groups = nodes.filter(isTransformGroup)
  // Rows need exactly one selected layer. With two groups selected this is undefined, and the list
  // holds only the apply button.
  const edited = nodes.length === 1 ? groups[0] : undefined
  const rows = edited ? repeatsOf(edited) : []
  // One value for the whole list, so opening a second repeat replaces the first. Clicking the open
  // one again sets it to null.
  const [open, setOpen] = useState<{ index: number; anchor: Element } | null>(null)
  // Looks the repeat up again on each render, so the settings get its current values and vanish if
  // its index has no row any more.
  const opened = rows.find(({ index }) => index === open?.index)
  const reorder = useReorder((from, to) => {
    // A move changes which repeat an index stands for. Settings left open would go on with the old
    // index and could edit a different repeat.
    setOpen(null)
    // Turns row positions into modifier indexes, which differ as soon as the rows leave out a
    // modifier: with rows for indexes 1 and 3, row 1 stands for index 3.
    const [source, target] = [rows[from], rows[to]]
    // Does nothing when either position has no row.
    if (edited && source && target) moveRepeat(ed, edited.guid, source.index, target.index)
  })
  return (
    <>
      <PanelSection
        title={t('Transform')}
        empty={rows.length === 0}
        actions={
          <MenuButton
            className="ds-icon-button"
            label={t('Additional transform modifier')}
            tooltip
            align="end"
            entries={TRANSFORM_MENU.map(({ id, label, icon }) => ({ id, label: t(label), icon }))}
            onSelect={(id) => addRepeat(ed, refsOf(nodes), id)}
          >
            <Icon name="24.plus.small" />
          </MenuButton>
        }
      >
        {(rows.length > 0 || groups.length > 0) && (
          <div ref={reorder.container} className="panel-list">
            {edited &&
              rows.map(({ index, modifier }, row) => {
                // Only an explicit false hides a repeat; an unset value counts as visible. The
                // flag is also the next value for the toggle: a hidden repeat gets `visible:
                // true`, a shown one `visible: false`.
                const hidden = modifier.visible === false
                const name = t(repeatLabel(modifier))
                // The key is the modifier's index, so a row's element belongs to a place in the
                // list rather than to a particular repeat. The grip appears only when there are at
                // least two rows, since a single one has nowhere to go.
                return (
                  <div
                    key={index}
                    className="panel-item"
                    data-reorder-row=""
                    data-dim={hidden ? '' : undefined}
                    data-dragging={reorder.dragging === row ? '' : undefined}
                  >
                    {rows.length > 1 && <span className="panel-grip" {...reorder.grip(row)} />}
                    <span className="panel-item-main">
                      <button
                        type="button"
                        className="panel-item-name repeat-name"
                        aria-label={t('{name} settings', { name })}
                        aria-expanded={open?.index === index}
                        onClick={(event) =>
                          setOpen(open?.index === index ? null : { index, anchor: event.currentTarget })
                        }
                      >
                        <Icon name={repeatIcon(modifier)} />
                        {name}
                        <small>× {modifier.count}</small>
                      </button>
                    </span>
                    <span className="panel-item-actions">
                      <IconButton
                        icon={hidden ? '24.hidden.small' : '24.eye.small'}
                        label={t('Toggle visibility')}
                        onClick={() => setRepeat(ed, edited.guid, index, { visible: hidden })}
                      />
                      <IconButton
                        icon="24.minus.small"
                        label={t('Remove')}
                        onClick={() => removeRepeat(ed, edited.guid, index)}
                      />
                    </span>
                  </div>
                )
              })}
            {reorder.line !== null && <span className="panel-drop-line" style={{ top: reorder.line }} />}
            {groups.length > 0 && (
              <Button fullWidth onClick={() => applyTransforms(ed, refsOf(groups))}>
                {t('Apply transforms to selection')}
              </Button>
            )}
          </div>
        )}
      </PanelSection>
      {open && edited && opened && (
        <RepeatSettings
          modifier={opened.modifier}
          anchor={open.anchor}
          onChange={(patch, info) => setRepeat(ed, edited.guid, open.index, patch, info)}
          onCancel={() => ed.cancelEdit()}
          onClose={() => setOpen(null)}
        />
      )}
    </>
  )
}
