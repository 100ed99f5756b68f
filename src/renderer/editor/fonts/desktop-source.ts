import { pageFile } from '../../../shared/ahead.ts'
import type { EditorBridge } from '../../../shared/bridge.ts'
import type { FontFaceEntry } from '../../../shared/fonts/face.ts'
import { mergeFaces, sharedForScope } from '../../../shared/fonts/match.ts'
import { BUNDLED_FACES, BUNDLED_URLS } from './bundled.ts'
import type { FontSource } from './manager.ts'

/** Reads one of the faces that ship with the application. */
export async function readBundled(face: FontFaceEntry): Promise<Uint8Array> {
  const address = BUNDLED_URLS[face.id]
  if (!address) throw new Error(`no font ${face.family} ${face.style}`)
  // the engine has these very bytes already, and knows them without comparing
  return (await pageFile(address)) as Uint8Array
}

/** Installed, uploaded, shared and Google fonts, through the main process. */
export const desktopFontSource = (fonts: EditorBridge['fonts']): FontSource => ({
  async list(scope) {
    const { faces, google, shared } = await fonts.list()
    return mergeFaces(faces, BUNDLED_FACES, google, sharedForScope(shared, scope))
  },
  read: (face) => (face.source === 'bundled' ? readBundled(face) : fonts.read({ id: face.id })),
  withSign: (codePoint) => fonts.withSign({ codePoint }),
  onChanged(listener) {
    const off = fonts.onChanged(() => listener())
    // fonts that couldn't be fetched are missing until somebody asks anew
    window.addEventListener('online', listener)
    return () => {
      off()
      window.removeEventListener('online', listener)
    }
  },
})

/** What a page has that nobody serves fonts to. */
export const bundledFontSource: FontSource = {
  list: async () => [...BUNDLED_FACES],
  read: readBundled,
}
