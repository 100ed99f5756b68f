import { useEffect, useMemo, useState } from 'react'
import { t } from '../../../../shared/i18n/index.ts'
import { showToast } from '../../../design/index.ts'
import type { FontFamilyEntry } from './font-families.ts'

const bridgeFonts = () => (window.quorix?.role === 'editor' ? window.quorix.fonts : null)

/**
 * Returns the families in `families` that the user has uploaded to the application. They are only requested if
 * `isEnabled` is true.
 */
export function useUploadedFamilies(
  families: FontFamilyEntry[] | null,
  isEnabled: boolean,
): FontFamilyEntry[] {
  const [names, setNames] = useState<ReadonlySet<string>>(new Set())
  // request the uploaded fonts again when `families` changes, because an upload changes it
  useEffect(() => {
    if (!isEnabled) return
    let alive = true
    bridgeFonts()
      ?.uploaded()
      .then(
        (faces) => alive && setNames(new Set(faces.map(({ family }) => family))),
        () => {},
      )
    return () => {
      alive = false
    }
  }, [isEnabled, families])
  return useMemo(
    () => (families ?? []).filter(({ family, source }) => source === 'local' && names.has(family)),
    [families, names],
  )
}

/** Returns a function that lets the user upload font files. Returns null if fonts can't be uploaded here. */
export const getFontUploader = () => {
  const fonts = bridgeFonts()
  return fonts && (() => void uploadFontFiles(fonts).catch(() => {}))
}

async function uploadFontFiles(fontBridge: NonNullable<ReturnType<typeof bridgeFonts>>): Promise<void> {
  const result = await fontBridge.upload()
  if ('cancelled' in result || result.failed.length === 0) return
  const files = result.failed.join(', ')
  showToast({
    kind: 'error',
    message: t('Couldn’t upload {files}: not a font file we can read', { files }),
  })
}
