import type { EditorBridge } from '../../../shared/bridge.ts'
import type { FontFaceEntry } from '../../../shared/fonts/face.ts'
import { mergeFaces, sharedFacesForFile } from '../../../shared/fonts/match.ts'
import { fetchFileOnce } from '../../../shared/prefetched-files.ts'
import { BUNDLED_FACES, BUNDLED_URLS } from './bundled.ts'
import type { FontSource } from './font-manager.ts'

/** Reads the file of a font that ships with the application. */
export async function readBundledFont(face: FontFaceEntry): Promise<Uint8Array> {
  const address = BUNDLED_URLS[face.id]
  if (!address) throw new Error(`no font ${face.family} ${face.style}`)
  // The engine has already loaded this same byte array, so it recognises the font without comparing the bytes.
  return (await fetchFileOnce(address)) as Uint8Array
}

/** Provides installed, uploaded, shared and Google fonts, which it requests from the main process. */
export const createDesktopFontSource = (fonts: EditorBridge['fonts']): FontSource => ({
  async list(scope) {
    const { faces, google, shared } = await fonts.list()
    return mergeFaces(faces, BUNDLED_FACES, google, sharedFacesForFile(shared, scope))
  },
  read: (face) => (face.source === 'bundled' ? readBundledFont(face) : fonts.read({ id: face.id })),
  withSign: (codePoint) => fonts.withSign({ codePoint }),
  onChanged(listener) {
    const off = fonts.onChanged(() => listener())
    // When the device is online again, fonts that couldn't be downloaded can be requested again.
    window.addEventListener('online', listener)
    return () => {
      off()
      window.removeEventListener('online', listener)
    }
  },
})

/** Provides only the fonts that ship with the application, for pages that have no other source. */
export const bundledFontSource: FontSource = {
  list: async () => [...BUNDLED_FACES],
  read: readBundledFont,
}
