import { APP_BLOCKS, type KitBlock, WEB_BLOCKS } from './catalogue.ts'

/** The colours of a theme as hexadecimal strings, such as "#FFFFFF". */
export interface Palette {
  background: string
  surface: string
  text: string
  muted: string
  border: string
  primary: string
  onPrimary: string
  placeholder: string
}

export type FontRole = 'title' | 'body' | 'label'

export interface KitTheme {
  id: string
  /** The theme's name in English. It is translated when it is shown. */
  label: string
  light: Palette
  dark: Palette
  radius: number
  /** The unit of all gaps and paddings, in px. */
  spacing: number
  fonts: Readonly<Record<FontRole, { family: string; style: string }>>
}

export interface BlockKit {
  id: string
  /** The kit's name in English. It is translated when it is shown. */
  label: string
  platform: 'web' | 'app'
  style: 'standard' | 'wireframe'
  width: number
  blocks: readonly KitBlock[]
  themes: readonly KitTheme[]
}

/** The changes that the user has made to a theme. */
export interface DraftStyle {
  mode?: 'light' | 'dark'
  primary?: string
  radius?: number
  spacing?: number
  /** The chosen font family for each role. */
  fonts?: Partial<Record<FontRole, string>>
  /** The available styles of each chosen font family. The style that is closest to the theme's style is used. */
  fontStyles?: Partial<Record<FontRole, readonly string[]>>
}
export const DEFAULT_STYLE: DraftStyle = {}

const interFonts = (title: string): KitTheme['fonts'] => ({
  title: { family: 'Inter', style: title },
  body: { family: 'Inter', style: 'Regular' },
  label: { family: 'Inter', style: 'Medium' },
})

const CLEAN: KitTheme = {
  id: 'clean',
  label: 'Clean',
  radius: 10,
  spacing: 8,
  fonts: interFonts('Semi Bold'),
  light: {
    background: '#FFFFFF',
    surface: '#F4F6FA',
    text: '#12161F',
    muted: '#586174',
    border: '#CBD3E1',
    primary: '#1F5EEB',
    onPrimary: '#FFFFFF',
    placeholder: '#D6E0F2',
  },
  dark: {
    background: '#0F1218',
    surface: '#191E28',
    text: '#F2F5FA',
    muted: '#A0A9BA',
    border: '#3A4459',
    primary: '#7FA8FF',
    onPrimary: '#0B1530',
    placeholder: '#2A3650',
  },
}
const WARM: KitTheme = {
  id: 'warm',
  label: 'Warm',
  radius: 20,
  spacing: 10,
  fonts: interFonts('Bold'),
  light: {
    background: '#FFFBF5',
    surface: '#F8EEE0',
    text: '#2A1C12',
    muted: '#735C4A',
    border: '#DFCBB2',
    primary: '#B5421B',
    onPrimary: '#FFFFFF',
    placeholder: '#EFD6B8',
  },
  dark: {
    background: '#1B1410',
    surface: '#281E18',
    text: '#FBF2E8',
    muted: '#C3AC98',
    border: '#57463A',
    primary: '#F59A62',
    onPrimary: '#2A1206',
    placeholder: '#4D392B',
  },
}
const CRISP: KitTheme = {
  id: 'crisp',
  label: 'Crisp',
  radius: 2,
  spacing: 6,
  fonts: interFonts('Extra Bold'),
  light: {
    background: '#FFFFFF',
    surface: '#F2F2F0',
    text: '#0D0D0C',
    muted: '#5A5A55',
    border: '#C4C4BD',
    primary: '#0D0D0C',
    onPrimary: '#FFFFFF',
    placeholder: '#DCDCD6',
  },
  dark: {
    background: '#0D0D0C',
    surface: '#1A1A18',
    text: '#F7F7F2',
    muted: '#ABABA3',
    border: '#45453E',
    primary: '#E4F222',
    onPrimary: '#141414',
    placeholder: '#33332D',
  },
}
const WIREFRAME: KitTheme = {
  id: 'wireframe',
  label: 'Wireframe',
  radius: 4,
  spacing: 8,
  fonts: interFonts('Semi Bold'),
  light: {
    background: '#FFFFFF',
    surface: '#F3F3F3',
    text: '#262626',
    muted: '#6B6B6B',
    border: '#BDBDBD',
    primary: '#4A4A4A',
    onPrimary: '#FFFFFF',
    placeholder: '#E4E4E4',
  },
  dark: {
    background: '#1C1C1C',
    surface: '#282828',
    text: '#EDEDED',
    muted: '#A6A6A6',
    border: '#5C5C5C',
    primary: '#A3A3A3',
    onPrimary: '#141414',
    placeholder: '#383838',
  },
}

const THEMES = [CLEAN, WARM, CRISP]
const WEB_KIT = { platform: 'web', width: 1440, blocks: WEB_BLOCKS } as const
const APP_KIT = { platform: 'app', width: 390, blocks: APP_BLOCKS } as const
export const KITS: readonly BlockKit[] = [
  { id: 'website', label: 'Website', style: 'standard', themes: THEMES, ...WEB_KIT },
  { id: 'app', label: 'App', style: 'standard', themes: THEMES, ...APP_KIT },
  {
    id: 'website-wireframe',
    label: 'Website wireframe',
    style: 'wireframe',
    themes: [WIREFRAME],
    ...WEB_KIT,
  },
  { id: 'app-wireframe', label: 'App wireframe', style: 'wireframe', themes: [WIREFRAME], ...APP_KIT },
]

export const kitById = (id: string): BlockKit => KITS.find((kit) => kit.id === id) ?? KITS[0]!

/** Returns a pattern that matches words with one of these beginnings. */
const wordPattern = (...beginnings: string[]) => new RegExp(`(?<!\\p{L})(${beginnings.join('|')})`, 'iu')
const WIREFRAME_WORDS = wordPattern(
  'wireframe',
  'wire frame',
  'low[- ]fidelity',
  'lo-?fi',
  'tel kafes',
  'tel çerçeve',
)
const WEB_WORDS = wordPattern(
  'web ?site',
  'web ?page',
  'web ',
  'landing',
  'home ?page',
  'web sayfa',
  'açılış sayfa',
  'tanıtım sayfa',
)
const APP_WORDS = wordPattern(
  'apps?(?!\\p{L})',
  'screen',
  'mobile',
  'ios',
  'android',
  'uygulama',
  'ekran',
  'mobil',
)

/**
 * Returns the kit with this id. For "auto", the words of the prompt decide between website and app, and between
 * wireframe and standard.
 */
export function chooseKit(kitIdOrAuto: string, prompt: string): BlockKit {
  if (kitIdOrAuto !== 'auto') return kitById(kitIdOrAuto)
  const isApp = APP_WORDS.test(prompt) && !WEB_WORDS.test(prompt)
  return kitById(`${isApp ? 'app' : 'website'}${WIREFRAME_WORDS.test(prompt) ? '-wireframe' : ''}`)
}
