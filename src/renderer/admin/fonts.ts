import type { FontCalls } from '../../shared/fonts/calls.ts'
import type { SharedFontFace } from '../../shared/fonts/face.ts'
import { t, tp } from '../../shared/i18n/index.ts'

/** The calls with which admins list, upload and remove the fonts that an organisation or team shares. */
export type SharedFonts = Pick<FontCalls, 'sharedList' | 'sharedPick' | 'sharedUpload' | 'sharedRemove'>
export type PickedFonts = Exclude<Awaited<ReturnType<SharedFonts['sharedPick']>>, { cancelled: true }>
type UploadedFonts = Awaited<ReturnType<SharedFonts['sharedUpload']>>

export const uploadErrorMessage = (failed: PickedFonts['failed']): string =>
  t('Couldn’t upload {files}: {error}', {
    files: failed.map(({ fileName }) => fileName).join(', '),
    error: failed[0]?.reason ?? '',
  })

/** Returns the message for the user after an upload. If some files failed, it mentions only those. */
export const uploadResultMessage = ({
  uploaded,
  failed,
}: UploadedFonts): { kind?: 'error'; message: string } =>
  failed.length > 0
    ? { kind: 'error', message: uploadErrorMessage(failed) }
    : {
        message:
          uploaded.length > 0
            ? tp(uploaded.length, 'Uploaded {n} font', 'Uploaded {n} fonts')
            : t('No fonts uploaded'),
      }

export interface FontFamily {
  name: string
  /** The family's fonts, from light to bold. For each weight, the upright font comes before the italic one. */
  faces: SharedFontFace[]
}

export function groupByFamily(faces: readonly SharedFontFace[]): FontFamily[] {
  const families = new Map<string, FontFamily>()
  for (const face of faces) {
    const key = face.family.toLowerCase()
    const family = families.get(key) ?? { name: face.family, faces: [] }
    families.set(key, family)
    family.faces.push(face)
  }
  for (const { faces: own } of families.values())
    own.sort((a, b) => a.weight - b.weight || Number(a.italic) - Number(b.italic))
  return [...families.values()]
}
