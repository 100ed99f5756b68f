import { useState } from 'react'
import type { BrandImage } from '../../shared/brands/records.ts'
import type { BrandsRepository } from '../../shared/store/index.ts'
import { forgetPictures, usePictureEdits } from './pictures.ts'
import { brandsRepo, problemText } from './repo.ts'

interface Stored {
  id: string
  brandId: string
  productId?: string
  pictures: readonly BrandImage[]
}

/**
 * How a brand's and a product's form save: the record, then its pictures. Where those are refused the record is there
 * all the same, so it keeps its id and the next press changes it. `id`: null for a new one.
 */
export function useSaving(about: string, id: string | null, onDone: (id: string) => void) {
  const [savedId, setSavedId] = useState(id)
  const [problem, setProblem] = useState<string | null>(null)
  const [busy, setBusy] = useState(false)
  const edits = usePictureEdits(about)
  const save = async (store: (repository: BrandsRepository, known: { id?: string }) => Promise<Stored>) => {
    if (busy) return
    setBusy(true)
    setProblem(null)
    try {
      const repository = brandsRepo()
      const saved = await store(repository, savedId ? { id: savedId } : {})
      setSavedId(saved.id)
      // the next new one has pictures of its own, also where these are refused now
      if (id === null) forgetPictures(about)
      await edits.apply(repository, saved.brandId, saved.productId, saved.pictures)
      onDone(saved.id)
    } catch (error) {
      setProblem(problemText(error))
      setBusy(false)
    }
  }
  return { savedId, problem, setProblem, busy, edits, save }
}
