import { closestStyleName } from '../../../../../shared/fonts/match.ts'
import {
  type BlockKit,
  DEFAULT_STYLE,
  type DraftStyle,
  type FontRole,
  type KitTheme,
  type Palette,
} from './kits.ts'

/**
 * The theme of a draft, with the user's changes applied. The names of its fields are short, because blocks use them in
 * nearly every line.
 */
export interface DraftTheme {
  /** The colours. */
  p: Palette
  /** The corner radius in px. */
  r: number
  /** The unit of all gaps and paddings, in px. */
  s: number
  /** The font for each role. */
  f: Readonly<Record<FontRole, { family: string; style: string }>>
  web: boolean
  wire: boolean
  width: number
  /** The language of the texts, which decides how they are converted to capitals. */
  language: 'tr' | 'en'
}

const srgbToLinear = (channel: number): number => {
  const v = channel / 255
  return v <= 0.03928 ? v / 12.92 : ((v + 0.055) / 1.055) ** 2.4
}

/** Returns black or white, whichever is readable on a background colour. */
export function readableTextColor(backgroundHex: string): string {
  const digits = /^#?([0-9a-f]{6})/i.exec(backgroundHex)?.[1]
  if (!digits) return '#FFFFFF'
  const [r, g, b] = [0, 2, 4].map((at) => srgbToLinear(Number.parseInt(digits.slice(at, at + 2), 16)))
  return 0.2126 * r! + 0.7152 * g! + 0.0722 * b! > 0.4 ? '#141414' : '#FFFFFF'
}

export function createDraftTheme(
  kit: BlockKit,
  theme: KitTheme,
  style: DraftStyle = DEFAULT_STYLE,
  language: DraftTheme['language'] = 'en',
): DraftTheme {
  const own = style.mode === 'dark' ? theme.dark : theme.light
  const primary = style.primary?.toUpperCase()
  const font = (role: FontRole) => {
    const { family, style: weight } = theme.fonts[role]
    const styles = style.fontStyles?.[role]
    return {
      family: style.fonts?.[role] ?? family,
      style: styles ? closestStyleName(styles, weight) : weight,
    }
  }
  return {
    p: primary ? { ...own, primary, onPrimary: readableTextColor(primary) } : own,
    r: style.radius ?? theme.radius,
    s: style.spacing ?? theme.spacing,
    f: { title: font('title'), body: font('body'), label: font('label') },
    web: kit.platform === 'web',
    wire: kit.style === 'wireframe',
    width: kit.width,
    language,
  }
}
