import { useState } from 'react'
import type { BrandImage } from '../../shared/brands/records.ts'
import type { BrandsRepository } from '../../shared/store/index.ts'
import { forgetPictureEdits, usePictureEdits } from './brand-images.ts'
import { brandsRepository, errorText } from './brands-repository.ts'

interface SavedRecord {
  id: string
  brandId: string
  productId?: string
  pictures: readonly BrandImage[]
}

/**
 * Saves a brand or product form: first the record, then its images. If an image is rejected, the record has already
 * been saved. The next attempt then updates the record instead of creating another one. `recordId` is null for a new
 * record.
 */
export function useFormSaving(formId: string, recordId: string | null, onDone: (id: string) => void) {
  const [savedId, setSavedId] = useState(recordId)
  const [problem, setProblem] = useState<string | null>(null)
  const [busy, setBusy] = useState(false)
  const edits = usePictureEdits(formId)
  const save = async (
    store: (repository: BrandsRepository, known: { id?: string }) => Promise<SavedRecord>,
  ) => {
    if (busy) return
    setBusy(true)
    setProblem(null)
    try {
      const repository = brandsRepository()
      const saved = await store(repository, savedId ? { id: savedId } : {})
      setSavedId(saved.id)
      // the new record exists now. Forget its images even if saving them fails, so that they don't appear in the form
      // for the next new record
      if (recordId === null) forgetPictureEdits(formId)
      await edits.saveChanges(repository, saved.brandId, saved.productId, saved.pictures)
      onDone(saved.id)
    } catch (error) {
      setProblem(errorText(error))
      setBusy(false)
    }
  }
  return { savedId, problem, setProblem, busy, edits, save }
}
