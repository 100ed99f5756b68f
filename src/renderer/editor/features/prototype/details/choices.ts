import { t } from '../../../../../shared/i18n/index.ts'
import type { MenuChoice } from '../../../../../shared/prototype/actions.ts'
import type { IconName, MenuEntry, SelectOption } from '../../../../design/index.ts'

/** Converts choices into options for a `Select`, with translated labels. */
export const toSelectOptions = <Value extends string>(choices: readonly MenuChoice<Value>[]) =>
  choices.map(
    (choice): SelectOption<Value> =>
      choice === '-' ? choice : { value: choice.value, label: t(choice.label), disabled: choice.disabled },
  )

/** Converts choices into entries of a menu, with translated labels and icons. */
export const toMenuEntries = (choices: readonly MenuChoice[]) =>
  choices.map(
    (choice): MenuEntry =>
      choice === '-'
        ? choice
        : {
            id: choice.value,
            label: t(choice.label),
            icon: choice.icon as IconName,
            disabled: choice.disabled,
          },
  )
