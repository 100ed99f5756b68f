import type { ReactNode } from 'react'
import type { ComponentPropType } from '../../../../shared/schema/index.ts'
import { Button, Popover, type PopoverProps, useT } from '../../../design/index.ts'
import { FormRows } from '../Form.tsx'
import { typeWord } from './PropertyPicker.tsx'

interface Props extends Pick<PopoverProps, 'anchor' | 'width' | 'onClose'> {
  type: ComponentPropType
  /** Without it the property is there already, and each change is written at once. */
  onCreate?: () => void
  /** Rows of a form. */
  children: ReactNode
}

/** The popover in which a property of a component is made or edited. */
export function PropertyForm({ type, onCreate, children, ...popover }: Props) {
  const t = useT()
  const word = { type: typeWord(t, type) }
  return (
    <Popover
      {...popover}
      placement="left-of-panel"
      title={onCreate ? t('Create {type} property', word) : t('Edit {type} property', word)}
    >
      <FormRows data-labels="long">
        {children}
        {onCreate && (
          <Button variant="primary" fullWidth onClick={onCreate}>
            {t('Create property')}
          </Button>
        )}
      </FormRows>
    </Popover>
  )
}
