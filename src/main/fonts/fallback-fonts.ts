import { type CharacterRanges, hasCharacter } from '../../shared/fonts/character-coverage.ts'
import type { FontFaceEntry } from '../../shared/fonts/face.ts'
import { readSigns } from './font-file.ts'
import type { FontLocation } from './installed-fonts.ts'

/** Fonts that claim to have every character, but draw only boxes or nothing. */
const PLACEHOLDER_FONTS = /last ?resort|adobe blank|adobe notdef|fallback sil/i

/** Finds an installed font for a character that is missing in the text's own font and in the usual fallback fonts. */
export class FallbackFonts {
  /**
   * The characters that each font has, by index and path of the font. They are kept until the application ends, and
   * take a few kilobytes per font.
   */
  readonly #signs = new Map<string, Promise<CharacterRanges>>()

  constructor(private readonly placeOf: (id: string) => FontLocation | undefined) {}

  /**
   * Returns the most ordinary font that has the character, preferably a text font that is upright and of regular
   * weight.
   */
  async findFontWith(codePoint: number, faces: readonly FontFaceEntry[]): Promise<FontFaceEntry | null> {
    const oddity = ({ italic, weight, symbols }: FontFaceEntry) =>
      (symbols ? 4000 : 0) + (italic ? 2000 : 0) + Math.abs(weight - 400)
    const ordered = faces
      .filter(({ family }) => !PLACEHOLDER_FONTS.test(family))
      .sort((a, b) => oddity(a) - oddity(b))
    const looked = new Set<string>()
    for (const face of ordered) {
      const place = this.placeOf(face.id)
      // The styles of a variable font have the same ID and the same characters, so one check is enough.
      if (!place || looked.has(face.id)) continue
      looked.add(face.id)
      if (hasCharacter(await this.#charactersOfFont(place), codePoint)) return face
    }
    return null
  }

  #charactersOfFont({ path, index }: FontLocation): Promise<CharacterRanges> {
    const key = `${index} ${path}`
    let signs = this.#signs.get(key)
    if (!signs) {
      // A file that can't be read counts as having no characters. The next search tries it again.
      signs = readSigns(path, index).catch(() => {
        this.#signs.delete(key)
        return new Uint32Array()
      })
      this.#signs.set(key, signs)
    }
    return signs
  }
}
