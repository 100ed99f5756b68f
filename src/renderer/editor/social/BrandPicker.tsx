import { hasBrands, useBrands } from '../../brands/repo.ts'
import { Select, type SelectOption, useT } from '../../design/index.ts'
import { useEditor } from '../controller/hooks.ts'
import { pickBoardBrand, useBoardBrand } from './board-brand.ts'

const NONE = ''
const MANAGE = 'manage'

/** The brand that the board's new posts get. */
export function BrandPicker() {
  const t = useT()
  const ed = useEditor()
  const brands = useBrands().brands ?? []
  const value = useBoardBrand()?.id ?? NONE
  const options: SelectOption<string>[] = [
    ...brands.map(({ id, name }) => ({ value: id, label: name })),
    ...(brands.length ? (['-'] as const) : []),
    { value: NONE, label: t('No brand') },
    ...(hasBrands() ? ['-' as const, { value: MANAGE, label: t('Manage brands…') }] : []),
  ]
  return (
    <Select
      label={t('Brand')}
      value={value}
      options={options}
      onChange={(next) => {
        if (next === MANAGE) ed.ui.set({ railTab: 'brands', variablesOpen: false })
        else if (next !== value) pickBoardBrand(ed, next || null)
      }}
    />
  )
}
