import type { ReactNode } from 'react'
import type { ComponentPropType } from '../../../../shared/schema/index.ts'
import { Button, Popover, type PopoverProps, useT } from '../../../design/index.ts'
import { FormRows } from '../Form.tsx'
import { propertyTypeInSentence } from './PropertyPicker.tsx'

interface Props extends Pick<PopoverProps, 'anchor' | 'width' | 'onClose'> {
  type: ComponentPropType
  /** Creates the property. Absent while an existing property is edited, because its changes are saved at once. */
  onCreate?: () => void
  /** The fields, as `FormRow`s. */
  children: ReactNode
}

/** Popover for creating or editing a component property. */
export function PropertyFormPopover({ type, onCreate, children, ...popover }: Props) {
  const t = useT()
  const word = { type: propertyTypeInSentence(t, type) }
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
