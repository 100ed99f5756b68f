/*
 * Shows a toggle button that opens the variable picker and binds the picked variable to the text
 * content of all given layers. The pressed state and the picker's current variable both come from
 * the binding that the layers share, while values are shown as they are on the first layer.
 */
import { useState } from 'react'
import { BINDING_SPECS } from '../../../../shared/variables/fields.ts'
import { isMixed, ToggleIconButton, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { bindVariable } from '../../variables/binding.ts'
import { idsOf } from '../mixed.ts'
import type { SectionProps } from '../places.ts'
import { commonBoundVariable } from './field-bindings.ts'
import { OpenVariablesButton, VariablePicker } from './VariablePicker.tsx'

/** Button for binding the characters of the selected texts to a variable. */
export function TextVariableButton({ nodes }: SectionProps) {
  const t = useT()
  const ed = useEditor()
  // Holds both the picker's position and whether it is open: null means closed.
  const [anchor, setAnchor] = useState<Element | null>(null)
  const found = commonBoundVariable(nodes, ['TEXT_DATA'])
  // Different bindings count as none, so the button isn't pressed and the picker marks nothing as
  // current.
  const bound = isMixed(found) ? null : found
  const spec = BINDING_SPECS.TEXT_DATA
  const close = () => setAnchor(null)
  return (
    <>
      <ToggleIconButton
        icon="24.variable.small"
        label={t('Apply variable')}
        disabled={nodes.length === 0}
        pressed={bound !== null}
        aria-expanded={anchor !== null}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      />
      {anchor && spec && (
        <VariablePicker
          anchor={anchor}
          types={spec.also ? [spec.type, spec.also] : [spec.type]}
          scope={spec.scope}
          current={bound}
          consumer={nodes[0]?.guid}
          onPick={({ id }) => bindVariable(ed, idsOf(nodes), 'TEXT_DATA', id)}
          onClose={close}
          footer={<OpenVariablesButton onDone={close} />}
        />
      )}
    </>
  )
}
