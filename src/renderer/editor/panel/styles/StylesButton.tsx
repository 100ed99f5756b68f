/*
 * Renders the button that opens the styles for one slot of the selected layers, along with the
 * popovers that belong to it. A click either calls `onOpenPicker` or toggles `anchor`, which
 * decides whether a popover is open. Fills and strokes get a `VariablePicker`, which can also bind
 * a colour variable, while other slots get a `VariableList` inside a `Popover`. Both pass the
 * chosen style to `applyStyle` for all selected layers. The plus button in either popover closes
 * it and opens `CreateStylePopover` through the separate `creating` state.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { tx } from '../../../../shared/i18n/index.ts'
import { STYLE_SLOT, type StyleSlot } from '../../../../shared/styles/styles.ts'
import { IconButton, isMixed, Popover, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { componentForSlot } from '../../registry.ts'
import { bindPaintColor } from '../../variables/binding.ts'
import { applyStyle } from '../../variables/styles.ts'
import { idsOf } from '../mixed.ts'
import { colorVariableScope } from '../variables/field-bindings.ts'
import { VariableList } from '../variables/VariableList.tsx'
import { OpenVariablesButton, VariablePicker } from '../variables/VariablePicker.tsx'
import { CreateStylePopover } from './StylePopovers.tsx'
import { commonStyleId, SLOT_TEXTS } from './style-slots.ts'

interface StylesButtonProps {
  nodes: readonly NodeRecord[]
  slot: StyleSlot
  /** Whether the section's content differs between the selected layers. */
  mixed?: boolean
  /** Opens the section's own picker instead of the list of styles. */
  onOpenPicker?: () => void
}

/**
 * Button that opens a list of styles to apply to the selected layers. For fills and strokes, the list also contains
 * colour variables.
 */
export function StylesButton({ nodes, slot, mixed, onOpenPicker }: StylesButtonProps) {
  const t = useT()
  const ed = useEditor()
  // The clicked button while the popover is open, otherwise null. A second click on the button
  // sets it back to null, so the same button closes the popover.
  const [anchor, setAnchor] = useState<Element | null>(null)
  // Holds a rectangle instead of an element, because the plus button is removed together with the
  // popover that contains it.
  const [creating, setCreating] = useState<DOMRect | null>(null)
  const { kind } = STYLE_SLOT[slot]
  const paint = slot === 'fill' || slot === 'stroke'
  const found = commonStyleId(nodes, slot)
  // A mixed selection and one without a style both become null here, so the lists mark no style as
  // the current one.
  const applied = isMixed(found) ? null : found
  const refs = idsOf(nodes)
  const texts = SLOT_TEXTS[slot]
  const action = t(paint ? 'Apply styles and variables' : 'Apply styles')
  const close = () => setAnchor(null)
  // Only the list for text, effects and grids receives this, and only if a component is registered
  // for `over.libraries`.
  const browse = () => {
    ed.ui.set({ librariesDialog: { tab: 'libraries' } })
    close()
  }
  // Shared by both popovers: the footer of the variable picker and the header of the plain list.
  const create = (
    <IconButton
      icon="24.plus.small"
      label={t('Create style')}
      onClick={(event) => {
        // Measure the button before `close()`, while it is still on the page to give the new
        // popover its position.
        setCreating(event.currentTarget.getBoundingClientRect())
        close()
      }}
    />
  )
  return (
    <>
      <IconButton
        icon="24.styles"
        tone="secondary"
        label={mixed ? t('Style') : `${tx('paint', texts.section)}, ${action}`}
        tooltip={mixed ? t('Style') : action}
        aria-expanded={anchor !== null}
        data-styles-button={slot}
        onClick={(event) => (onOpenPicker ? onOpenPicker() : setAnchor(anchor ? null : event.currentTarget))}
      />
      {anchor && paint && (
        <VariablePicker
          title="Libraries"
          anchor={anchor}
          types={['COLOR']}
          scope={colorVariableScope(nodes, slot === 'fill' ? 'fillPaints' : 'strokePaints')}
          consumer={refs[0]}
          styleKind={kind}
          currentStyle={applied}
          onPickStyle={({ id }) => applyStyle(ed, refs, slot, id)}
          onPick={({ id }) =>
            bindPaintColor(ed, refs, slot === 'fill' ? 'fillPaints' : 'strokePaints', 0, id, true)
          }
          onClose={close}
          footer={
            <>
              {create}
              <OpenVariablesButton onDone={close} />
            </>
          }
        />
      )}
      {anchor && !paint && (
        <Popover
          anchor={anchor}
          placement="left-of-panel"
          width={216}
          title={t(texts.list)}
          reserveHeight={slot === 'text' ? 320 : undefined}
          headerActions={create}
          onClose={close}
        >
          <VariableList
            types={[]}
            label={t(texts.list)}
            consumer={refs[0]}
            styleKind={kind}
            currentStyle={applied}
            onPickStyle={({ id }) => applyStyle(ed, refs, slot, id)}
            stylesTab={t(texts.none)}
            onBrowse={componentForSlot('over.libraries') && browse}
            onDone={close}
          />
        </Popover>
      )}
      {creating && (
        <CreateStylePopover
          kind={kind}
          slot={slot}
          from={refs[0] ?? null}
          applyTo={refs}
          anchor={creating}
          onClose={() => setCreating(null)}
        />
      )}
    </>
  )
}
