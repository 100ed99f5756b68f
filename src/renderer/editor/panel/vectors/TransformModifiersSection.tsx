/*
 * Lists the repeats of a single selected transform group and sends each edit to the repeat
 * functions. Rows carry the repeat's index among the group's modifiers, and that index, not the
 * row's position, identifies it in edits and in the open state. The settings popover hangs from
 * the clicked button. Adding a repeat takes the whole selection, and applying takes all transform
 * groups in it, while the rows need exactly one selected layer.
 */
import { Button, Icon, MenuButton, PanelSection, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { ItemRows } from '../ItemList.tsx'
import { useOpenItem } from '../list-entries.ts'
import { idsOf } from '../mixed.ts'
import type { SectionProps } from '../places.ts'
import { RepeatSettingsPopover } from './RepeatSettingsPopover.tsx'
import {
  addRepeat,
  applyTransforms,
  isTransformGroup,
  moveRepeat,
  REPEAT_TYPES,
  removeRepeat,
  repeatIcon,
  repeatLabel,
  repeatModifiersOf,
  updateRepeat,
} from './repeats.ts'

/**
 * Section for a transform group, which shows its contents several times, in a row or a circle. The user can add, change
 * and remove these repeats.
 */
export function TransformModifiersSection({ nodes }: SectionProps) {
  const t = useT()
  const ed = useEditor()
  const groups = nodes.filter(isTransformGroup)
  // The test is on the selection, not on `groups`: a transform group selected together with a
  // rectangle shows no rows, though its transforms can still be applied.
  const edited = nodes.length === 1 ? groups[0] : undefined
  // An unset `visible` counts as shown, so the toggle sends false unless the value is already
  // false.
  const rows = edited ? repeatModifiersOf(edited) : []
  // Gets the full list of modifiers rather than `rows`, because `names` is read by modifier index
  // below.
  const [open, setOpen, names] = useOpenItem(idsOf(nodes), edited?.transformModifiers ?? [])
  // Undefined once the open index no longer has a row, which takes the popover away instead of
  // leaving it on a repeat that is gone.
  const opened = rows.find(({ index }) => index === open?.index)
  // The fallback is reached only without an edited group. There are no rows then, so no row
  // callback can use it.
  const ref = edited?.guid ?? ''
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
            entries={REPEAT_TYPES.map(({ id, label, icon }) => ({ id, label: t(label), icon }))}
            onSelect={(id) => addRepeat(ed, idsOf(nodes), id)}
          >
            <Icon name="24.plus.small" />
          </MenuButton>
        }
      >
        {groups.length > 0 && (
          <ItemRows
            items={rows.map((row) => ({ ...row, visible: row.modifier.visible }))}
            names={rows.map(({ index }) => names[index]!)}
            main={({ index, modifier }) => (
              <span className="panel-item-main">
                <button
                  type="button"
                  className="panel-item-name repeat-name"
                  aria-label={t('{name} settings', { name: t(repeatLabel(modifier)) })}
                  aria-expanded={open?.index === index}
                  onClick={(event) =>
                    setOpen(open?.index === index ? null : { index, anchor: event.currentTarget })
                  }
                >
                  <Icon name={repeatIcon(modifier)} />
                  {t(repeatLabel(modifier))}
                  <small>× {modifier.count}</small>
                </button>
              </span>
            )}
            removeLabel={t('Remove')}
            onToggle={({ index, visible }) => updateRepeat(ed, ref, index, { visible: visible === false })}
            onRemove={({ index }) => removeRepeat(ed, ref, index)}
            onMove={(from, to) => {
              // The list reports row positions, but moveRepeat needs modifier indexes. If two rows
              // stand for indexes 0 and 2, dragging the second above the first moves 2 to 0.
              const [source, target] = [rows[from], rows[to]]
              // A position without a row is ignored.
              if (source && target) moveRepeat(ed, ref, source.index, target.index)
            }}
          >
            <Button fullWidth onClick={() => applyTransforms(ed, idsOf(groups))}>
              {t('Apply transforms to selection')}
            </Button>
          </ItemRows>
        )}
      </PanelSection>
      {open && edited && opened && (
        <RepeatSettingsPopover
          modifier={opened.modifier}
          anchor={open.anchor}
          onChange={(patch, info) => updateRepeat(ed, edited.guid, open.index, patch, info)}
          onCancel={() => ed.cancelEdit()}
          onClose={() => setOpen(null)}
        />
      )}
    </>
  )
}
