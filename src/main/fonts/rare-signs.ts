import type { FontFaceEntry } from '../../shared/fonts/face.ts'
import { hasSign, type Signs } from '../../shared/fonts/signs.ts'
import { readSigns } from './font-file.ts'
import type { FacePlace } from './installed.ts'

/** Fonts that have a box or nothing for every sign there is. */
const NO_HELP = /last ?resort|adobe blank|adobe notdef|fallback sil/i

/** Finds an installed font for a sign that a text's own font and all usual stand-ins lack. */
export class RareSigns {
  /** By file and face, for as long as the application runs: a few kilobytes each. */
  readonly #signs = new Map<string, Promise<Signs>>()

  constructor(private readonly placeOf: (id: string) => FacePlace | undefined) {}

  /** The most ordinary face that has it: upright, of usual weight, made for text. */
  async faceWith(codePoint: number, faces: readonly FontFaceEntry[]): Promise<FontFaceEntry | null> {
    const oddity = ({ italic, weight, symbols }: FontFaceEntry) =>
      (symbols ? 4000 : 0) + (italic ? 2000 : 0) + Math.abs(weight - 400)
    const ordered = faces.filter(({ family }) => !NO_HELP.test(family)).sort((a, b) => oddity(a) - oddity(b))
    const looked = new Set<string>()
    for (const face of ordered) {
      const place = this.placeOf(face.id)
      // the styles of a variable font share their signs
      if (!place || looked.has(face.id)) continue
      looked.add(face.id)
      if (hasSign(await this.#signsAt(place), codePoint)) return face
    }
    return null
  }

  #signsAt({ path, index }: FacePlace): Promise<Signs> {
    const key = `${index} ${path}`
    let signs = this.#signs.get(key)
    if (!signs) {
      // a file that can't be read now may come back; until then it has nothing
      signs = readSigns(path, index).catch(() => {
        this.#signs.delete(key)
        return new Uint32Array()
      })
      this.#signs.set(key, signs)
    }
    return signs
  }
}
