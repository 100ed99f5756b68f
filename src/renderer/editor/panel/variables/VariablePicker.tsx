/*
 * Puts the list of variables into a popover, and offers a button for its footer or elsewhere that
 * switches to the variables window. Picking from the list and dismissing the popover end in the
 * same `onClose`, so the parent has one place to drop its anchor.
 */
import { Button, Popover, type PopoverProps, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { componentForSlot } from '../../registry.ts'
import { VariableList, type VariableListProps } from './VariableList.tsx'

export interface VariablePickerProps
  extends Omit<VariableListProps, 'label' | 'onDone'>,
    Pick<PopoverProps, 'anchor' | 'placement'> {
  /** In English. It is translated when shown. */
  title?: string
  onClose: () => void
}

export function VariablePicker(props: VariablePickerProps) {
  // `list` takes whatever remains and goes to the list unchanged. `title` stays in English until
  // `t` translates it, for both the popover and the list's label.
  const { anchor, title = 'Apply variable', placement = 'left-of-panel', onClose, ...list } = props
  const t = useT()
  return (
    <Popover anchor={anchor} placement={placement} onClose={onClose} width={240} title={t(title)}>
      <VariableList {...list} label={t(title)} onDone={onClose} />
    </Popover>
  )
}

/** Button that opens the variables window. It isn't shown if no feature provides this window. */
export function OpenVariablesButton({ onDone }: { onDone?: () => void }) {
  const t = useT()
  const { ui } = useEditor()
  if (!componentForSlot('over.variables')) return null
  return (
    <Button
      variant="ghost"
      icon="24.variable.small"
      onClick={() => {
        ui.set({ variablesOpen: true })
        onDone?.()
      }}
    >
      {t('Open variables')}
    </Button>
  )
}
