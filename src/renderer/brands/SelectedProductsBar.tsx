/*
 * Shows how many products are picked and hands them to the agent actions, either to design posts
 * or to read labels. Label reading handles one product at a time and collects the error messages,
 * then reports the whole run in one toast. Meanwhile `reading` keeps its button disabled.
 */
import { useState } from 'react'
import type { Brand, Product } from '../../shared/brands/records.ts'
import { tp } from '../../shared/i18n/index.ts'
import { Button, IconButton, showToast, useT } from '../design/index.ts'
import type { BrandsActions } from './actions.ts'

interface PickedProductsProps {
  brand: Brand
  picked: readonly Product[]
  actions: BrandsActions
  onClear: () => void
}

/** A bar for the selected products. Its buttons let an agent design posts with them or read their labels. */
export function SelectedProductsBar({ brand, picked, actions, onClear }: PickedProductsProps) {
  const t = useT()
  const [reading, setReading] = useState(false)
  const readLabels = async () => {
    // Products without images are skipped and not counted: with three picked and one lacking a
    // photo, two are read and the success message says 2.
    const withPhoto = picked.filter(({ images }) => images.length > 0)
    if (withPhoto.length === 0) return showToast({ message: t('Add a photo first') })
    setReading(true)
    const problems: string[] = []
    for (const { id, name } of withPhoto) {
      const problem = await actions.readLabels(brand.id, id)
      // A returned problem doesn't end the loop, so the remaining products are still read.
      if (problem) problems.push(`${name}: ${problem}`)
    }
    setReading(false)
    const [first] = problems
    // Any problem replaces the success message, even if other labels were read. Only the first
    // problem is shown.
    if (first) showToast({ kind: 'error', message: first })
    else
      showToast({
        message: tp(
          withPhoto.length,
          'Read the label of {n} product: check the texts',
          'Read the labels of {n} products: check the texts',
        ),
      })
  }
  return (
    <section className="brands-picked" aria-label={t('Selected products')}>
      <span>{tp(picked.length, '{n} product selected', '{n} products selected')}</span>
      <Button variant="primary" onClick={() => actions.designPosts(brand, picked)}>
        {t('Ask the agent to design…')}
      </Button>
      <Button disabled={reading} onClick={() => void readLabels()}>
        {reading ? t('Reading labels…') : t('Read labels')}
      </Button>
      <IconButton icon="24.close" label={t('Clear selection')} onClick={onClear} />
    </section>
  )
}
