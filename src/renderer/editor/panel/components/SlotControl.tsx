/*
 * Shows the state of one slot of an instance and offers the actions on it. The slot is read from
 * the document on every render, and its layers are checked against the property's limits. The
 * result decides between a layer count and a "Limits" button, which carries a warning if something
 * is violated. Adding, resetting and emptying all go through the slot's `ref`, and a toast appears
 * when the slot comes to exceed its maximum.
 */
import { useEffect, useRef, useState } from 'react'
import {
  maxSlotChildren,
  minSlotChildren,
  slotGuidelines,
  slotViolations,
} from '../../../../shared/components/asset-lists.ts'
import { tp } from '../../../../shared/i18n/index.ts'
import { Button, Icon, IconButton, MenuButton, Popover, showToast, useT } from '../../../design/index.ts'
import { addInstanceToSlot, clearSlot, readSlotState, resetSlot } from '../../components/actions.ts'
import type { ComponentAsset } from '../../components/component-index.ts'
import type { PropertyRow } from '../../components/instance-model.ts'
import { useEditor } from '../../controller/hooks.ts'
import { ComponentPicker } from './ComponentPicker.tsx'
import { usePopoverToggle } from './popover-toggle.ts'

/**
 * Shows the number or the limits of the layers in an instance's slot, with buttons to add layers, reset the slot and
 * empty it.
 */
export function SlotControl({ row }: { row: PropertyRow }) {
  const t = useT()
  const ed = useEditor()
  // The button that the limits popover is anchored to, or null while the popover is closed.
  const [limits, setLimits] = useState<Element | null>(null)
  const [adding, toggleAdding, stopAdding] = usePopoverToggle()
  const { name = '', slotPropConfig: config, preferredValues } = row.def
  const state = readSlotState(ed, row)
  // The defaults let the checks and hooks below run even if the slot can't be read, as hooks must
  // run in the same order on every render.
  const { children = [], preferredCount = 0 } = state ?? {}
  const violations = slotViolations(config, children, preferredCount)
  // Used only for the number in the toast.
  const max = maxSlotChildren(config) ?? 0

  const isOver = violations.includes('ABOVE_MAX')
  // Starts with the state at the first render, so that selecting an instance whose slot is already
  // too full shows no toast. With a maximum of 3, going from 3 to 4 layers shows one, and going on
  // to 5 doesn't.
  const wasOver = useRef(isOver)
  useEffect(() => {
    if (isOver && !wasOver.current)
      showToast({
        message: tp(max, '“{name}” has more than {n} layer', '“{name}” has more than {n} layers', { name }),
      })
    wasOver.current = isOver
  }, [isOver, max, name])

  // Has to stay below the hooks, because returning before them would change how many are called.
  if (!state) return <span className="design-quiet">{t('Slot')}</span>
  const { ref } = state
  const count = children.length
  // The limits are compared with null, so that a limit of 0 would count as one too. Preferred
  // instances in the slot also bring up the button.
  const limited = minSlotChildren(config) !== null || maxSlotChildren(config) !== null || preferredCount > 0
  const add = (asset: ComponentAsset) => {
    // Taken before adding, because it is what gets restored afterwards. If nothing was added, the
    // selection is left alone.
    const { selection } = ed
    // keep the instance selected instead of the new layer, so that the user can add more layers
    if (addInstanceToSlot(ed, ref, asset, config)) ed.engine.setSelection(selection)
  }
  // Both popovers are anchored to the button that opened them, and pressing the limits button
  // again closes its popover. "Delete contents" is disabled for a slot without layers, whereas
  // "Reset slot" stays available.
  return (
    <span className="slot-control">
      {limited ? (
        <Button
          variant="ghost"
          icon={violations.length > 0 ? '16.warning' : undefined}
          data-warning={violations.length > 0 ? '' : undefined}
          aria-expanded={limits !== null}
          onClick={(event) => setLimits(limits ? null : event.currentTarget)}
        >
          {t('Limits')}
        </Button>
      ) : (
        <span className="design-quiet">{tp(count, '{n} layer', '{n} layers')}</span>
      )}
      <IconButton
        icon="24.plus.small"
        label={t('Add instances')}
        aria-expanded={adding !== null}
        onClick={(event) => toggleAdding(event.currentTarget)}
      />
      <MenuButton
        className="ds-icon-button"
        label={t('More actions')}
        tooltip
        align="end"
        entries={() => [
          { id: 'reset', label: t('Reset slot') },
          { id: 'clear', label: t('Delete contents'), disabled: count === 0 },
        ]}
        onSelect={(id) => void (id === 'reset' ? resetSlot(ed, ref) : clearSlot(ed, ref))}
      >
        <Icon name="24.more" />
      </MenuButton>
      {limits && (
        <Popover
          anchor={limits}
          placement="left-of-panel"
          width={240}
          title={t('Limits')}
          onClose={() => setLimits(null)}
        >
          <ul className="slot-guidelines">
            {slotGuidelines(config, children, preferredCount).map(({ text, ok }) => (
              <li key={text} data-warning={ok ? undefined : ''}>
                <Icon name={ok ? '16.check' : '16.warning'} />
                {text}
              </li>
            ))}
            <li className="design-quiet">{tp(count, '{n} layer in this slot', '{n} layers in this slot')}</li>
          </ul>
        </Popover>
      )}
      {adding && (
        <ComponentPicker
          anchor={adding}
          title={t('Add instances')}
          current={null}
          preferred={preferredValues?.instanceSwapValues?.flatMap(({ key }) => key ?? [])}
          onPick={add}
          onClose={stopAdding}
        />
      )}
    </span>
  )
}
