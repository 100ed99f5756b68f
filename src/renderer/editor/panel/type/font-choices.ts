import { useRef } from 'react'
import { closestStyleName } from '../../../../shared/fonts/match.ts'
import { useEditor } from '../../controller/hooks.ts'
import { type FileFamilies, type FontFamilyEntry, findFamily } from './font-families.ts'

/** Returns a function that counts how often the file uses each font family. Call it only when a list of fonts opens. */
export function useDocumentFontCounter(): () => FileFamilies {
  const { engine } = useEditor()
  const latest = useRef(engine)
  latest.current = engine
  return () => {
    const counts = new Map<string, number>()
    for (const { family } of latest.current.documentFonts())
      counts.set(family.toLowerCase(), (counts.get(family.toLowerCase()) ?? 0) + 1)
    return counts
  }
}

/** Returns the styles of a font family. The current style is always included, even if the font is missing. */
export function fontStyleOptions(
  families: readonly FontFamilyEntry[] | null,
  family: string,
  currentStyle?: string,
): string[] {
  const styles = findFamily(families, family)?.styles ?? []
  return !currentStyle || styles.includes(currentStyle) ? [...styles] : [currentStyle, ...styles]
}

export const fontNameWithClosestStyle = (
  family: string,
  availableStyles: readonly string[],
  wantedStyle: string,
) => ({
  family,
  style: closestStyleName(availableStyles, wantedStyle),
  postscript: '',
})

/** Sizes in the menu next to the font size field. Other sizes can be typed. */
export const FONT_SIZES = [10, 11, 12, 13, 14, 15, 16, 20, 24, 32, 36, 40, 48, 64, 96, 128] as const
