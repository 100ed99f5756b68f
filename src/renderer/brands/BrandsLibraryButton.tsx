/*
 * Offers a button that creates or updates the brands library from the given brands, and reports a
 * failure as a toast.
 */
import { useState } from 'react'
import type { Brand } from '../../shared/brands/records.ts'
import { Button, showToast, useT } from '../design/index.ts'
import { errorText } from './brands-repository.ts'
import { createLibraryFileCalls, openOrCreateBrandsLibrary } from './library-file.ts'

export function BrandsLibraryButton({ brands }: { brands: readonly Brand[] }) {
  const t = useT()
  const [busy, setBusy] = useState(false)
  // One brand with a key is enough. This changes the texts of the button, while `run` makes the
  // same call in both cases.
  const isMade = brands.some(({ libraryFileKey }) => libraryFileKey)
  const run = async () => {
    setBusy(true)
    try {
      await openOrCreateBrandsLibrary(brands, createLibraryFileCalls())
    } catch (error) {
      showToast({ kind: 'error', message: errorText(error) })
    }
    // Reached after success and failure alike, as the `catch` doesn't rethrow. Without it the
    // button would stay disabled.
    setBusy(false)
  }
  return (
    <Button
      disabled={busy}
      tooltip={
        isMade
          ? t("The brands library holds every brand's colours, fonts, text styles and logo for templates.")
          : t(
              "Make one library with every brand's colours, fonts, text styles and logo, for Social's templates.",
            )
      }
      onClick={() => void run()}
    >
      {isMade ? t('Update brands library') : t('Create brands library')}
    </Button>
  )
}
