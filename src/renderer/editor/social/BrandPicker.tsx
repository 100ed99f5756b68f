import { isBrandLibraryAvailable, useBrands } from '../../brands/brands-repository.ts'
import { Select, type SelectOption, useT } from '../../design/index.ts'
import { useEditor } from '../controller/hooks.ts'
import { setBoardBrand, useBoardBrandId } from './board-brand.ts'

const NONE = ''
const MANAGE = 'manage'

/** Lets the user choose the brand for new posts of the board. */
export function BrandPicker() {
  const t = useT()
  const ed = useEditor()
  const { brands: known } = useBrands()
  const brands = known ?? []
  const brandId = useBoardBrandId()
  // a brand that isn't on this device has no option in the list
  const value = !brandId ? NONE : brands.some(({ id }) => id === brandId) ? brandId : null
  const options: SelectOption<string>[] = [
    ...brands.map(({ id, name }) => ({ value: id, label: name })),
    ...(brands.length ? (['-'] as const) : []),
    { value: NONE, label: t('No brand') },
    ...(isBrandLibraryAvailable() ? ['-' as const, { value: MANAGE, label: t('Manage brands…') }] : []),
  ]
  return (
    <Select
      label={t('Brand')}
      value={value}
      placeholder={known ? t('Unknown brand') : ''}
      options={options}
      onChange={(next) => {
        if (next === MANAGE) ed.ui.set({ railTab: 'brands', variablesOpen: false })
        else if (next !== value) setBoardBrand(ed, next || null)
      }}
    />
  )
}
