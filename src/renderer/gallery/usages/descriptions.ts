/** Texts and grouping rules for the developer page's list of components. Its texts are always in Turkish. */
import type { CustomControl, SourcePlace, UsageIndex } from './types.ts'

/**
 * "as const" keeps the ids literal, because GalleryEntry takes its group type from them.
 */
export const GROUPS = [
  { id: 'core', title: 'Temel bileşenler / Core', open: true },
  { id: 'internal', title: 'İç parçalar / Internal', open: false },
  { id: 'handmade', title: 'Elle yapılmış, eşi yok / Hand-made, no match', open: true },
] as const

/**
 * Each test gets the tag text of a control. The three tests exclude one another, so a control is
 * counted under one kind at most.
 */
export const HANDMADE_KINDS = [
  {
    id: 'buttons',
    label: 'Düğmeler / Buttons',
    // Any tag text with a role selector counts as a button, whatever its element.
    is: (tag: string) => tag === 'button' || tag.includes('[role='),
  },
  { id: 'links', label: 'Bağlantılar / Links', is: (tag: string) => tag === 'a' },
  {
    id: 'inputs',
    label: 'Giriş alanları / Inputs',
    // Anchored at both ends, so an input with a role selector falls under buttons instead.
    is: (tag: string) => /^(input|select|textarea)$/.test(tag),
  },
] as const

/**
 * Matches whole names only: "Icon" is core, but "IconList" would not be.
 */
const CORE = /^(Button|IconButton|TextInput|Select|Checkbox|Switch|Tabs|Dialog|MenuButton|ContextMenu|Icon)$/

export interface GalleryEntry {
  /**
   * The component's name, or "handmade:" and a kind's id, such as "handmade:links".
   */
  id: string
  name: string
  meta: string
  group: (typeof GROUPS)[number]['id']
}

/**
 * Builds the navigation of the developer page: all components of the design system, then the kinds of hand-made
 * controls that resemble none of them.
 */
export function groupUsagesForNavigation(index: UsageIndex) {
  // Collects the hand-made controls under the component they resemble, keeping their order in the
  // index.
  const alikes = new Map<string, CustomControl[]>()
  for (const control of index.custom)
    if (control.similarTo) alikes.set(control.similarTo, [...(alikes.get(control.similarTo) ?? []), control])
  const known = new Set(index.ds.map(({ name }) => name))
  // A component that is known only because a control resembles it is added with zero counts.
  // Without this its similar controls would have no entry to appear under.
  const comps = [
    ...index.ds,
    ...[...alikes.keys()]
      .filter((name) => !known.has(name))
      .map((name) => ({ name, count: 0, files: 0, looks: [] })),
  ]
  const entries: GalleryEntry[] = comps.map(({ name, looks }) => {
    const similar = alikes.get(name)?.length ?? 0
    // Three looks and two similar controls give "3 görünüm · 2 benzer"; the second part is dropped
    // at zero. Having a similar control is enough to move a component into the core group.
    return {
      id: name,
      name,
      meta: `${looks.length} görünüm${similar ? ` · ${similar} benzer` : ''}`,
      group: CORE.test(name) || similar ? 'core' : 'internal',
    }
  })
  // Returned in full, so it also holds controls whose tag fits none of the kinds and which
  // therefore get no entry.
  const unmatched = index.custom.filter(({ similarTo }) => !similarTo)
  for (const { id, label, is } of HANDMADE_KINDS) {
    const controls = unmatched.filter(({ tag }) => is(tag))
    if (controls.length === 0) continue
    // Adds up uses, not controls: two controls with counts 3 and 4 give "2 kontrol · 7 yerde".
    const places = controls.reduce((sum, { count }) => sum + count, 0)
    const meta = `${controls.length} kontrol · ${places} yerde`
    entries.push({ id: `handmade:${id}`, name: label, meta, group: 'handmade' })
  }
  return { entries, comps, alikes, unmatched }
}

const VARIANT: Readonly<Record<string, string>> = {
  primary: 'ana',
  secondary: 'ikincil',
  destructive: 'yıkıcı',
  'destructive-secondary': 'ikincil yıkıcı',
  ghost: 'saydam',
  link: 'bağlantı',
  tinted: 'renkli',
  filled: 'dolgulu',
  outlined: 'çerçeveli',
}
const TONE: Readonly<Record<string, string>> = {
  secondary: 'ikincil ton',
  brand: 'marka tonu',
  danger: 'tehlike tonu',
  warning: 'uyarı tonu',
  success: 'başarı tonu',
}
const SIZE: Readonly<Record<string, string>> = {
  large: 'büyük (32)',
  small: 'küçük',
  default: 'normal',
  page: 'sayfa boyu',
}
/** Descriptions of props for which the value doesn't matter. */
const PROP_TEXTS: Readonly<Record<string, string>> = {
  prefix: 'önekli',
  suffix: 'sonekli',
  unit: 'birimli',
  fullWidth: 'tam genişlik',
  disabled: 'devre dışı',
  hideLabel: 'etiketsiz',
  showLabel: 'etiketi görünür',
  prefixTone: 'önek vurgulu',
  boxLabel: 'kutulu etiket',
  floating: 'yüzen',
  secondary: 'ikincil',
  compact: 'sıkı',
  chevron: 'oklu',
  collapsible: 'daraltılabilir',
}

/**
 * Returns null for a prop that is not worth a word, which describeProps then drops. Unknown keys
 * still show, as key=value.
 */
function describeProp(key: string, value: string, componentName?: string): string | null {
  // Checks own keys only, so a prop named like an inherited object member isn't mistaken for an
  // entry.
  if (Object.hasOwn(PROP_TEXTS, key)) return PROP_TEXTS[key] ?? null
  switch (key) {
    case 'variant':
      return VARIANT[value] ?? value
    case 'tone':
      return TONE[value] ?? `${value} tonu`
    case 'size':
      // Named sizes come from the table, a value that starts with a digit gets a unit ("24"
      // becomes "24px"), and the rest stays as it is.
      return SIZE[value] ?? (/^\d/.test(value) ? `${value}px` : value)
    case 'icon':
      // An icon goes without saying on a component whose name ends in IconButton.
      return componentName?.endsWith('IconButton') ? null : 'ikonlu'
    case 'width':
      return value === 'hug'
        ? 'içeriğe göre genişlik'
        : value === 'fixed'
          ? 'sabit genişlik'
          : `genişlik ${value}`
    case 'shape':
      return value === 'round' ? 'yuvarlak' : value === 'square' ? 'kare' : value
    case 'header':
      return `${value} başlık`
    case 'pad':
      return value === 'none' ? 'kenar boşluksuz' : `boşluk ${value}`
    case 'axis':
      return `kaydırma: ${value}`
    case 'side':
      return `kenar: ${value}`
    default:
      return `${key}=${value}`
  }
}

/** Describes a component's props in words, starting with its variant. */
export function describeProps(props: Readonly<Record<string, string>>, componentName?: string): string {
  // Moves variant to the front. The sort is stable, so the other props keep their order.
  const inputs = Object.entries(props).sort(([a], [b]) => Number(b === 'variant') - Number(a === 'variant'))
  const words = inputs.map(([key, value]) => describeProp(key, value, componentName)).filter(Boolean)
  const text = words.join(', ')
  // Uses Turkish casing, where "i" becomes "İ": size small with variant secondary gives "İkincil,
  // küçük". With no words left, the text for the default look is returned.
  return text ? text.charAt(0).toLocaleUpperCase('tr') + text.slice(1) : 'Varsayılan'
}

const CONTEXT: Readonly<Record<string, string>> = {
  'position: absolute': 'konumu mutlak (bir şeyin üstünde durur)',
  'position: fixed': 'konumu sabit',
  'hidden until its parent is hovered or active': 'üstüne gelinene kadar gizli',
  'no rule for this class': 'bu sınıfın kuralı yok',
  'class chosen at run time': 'sınıfı çalışırken seçilir',
}
/**
 * Pulls the place out of a "styled only inside …" note, and looks up other notes in the table. A
 * note found in neither way is shown unchanged.
 */
function describeContext(note: string): string {
  const [, place] = /^styled only inside (.*)$/.exec(note) ?? []
  return place ? `yalnızca ${place} içinde biçimleniyor` : (CONTEXT[note] ?? note)
}

/**
 * Cuts the common prefix: src/renderer/src/a.tsx becomes a.tsx, and src/renderer/gallery/b.ts
 * becomes gallery/b.ts.
 */
const shortFile = (file: string): string => file.replace(/^src\/renderer\/(src\/)?/, '')
export const formatSourcePlace = ({ file, line }: SourcePlace): string => `${shortFile(file)}:${line}`

/**
 * Takes the first that applies: the stylesheet with its class, a class chosen at run time, a class
 * name alone, or no class.
 */
export function describeStyleSource({ className, cssFile, needsContext }: CustomControl): string {
  const dynamic = className === '(dynamic)'
  const source = cssFile
    ? `${shortFile(cssFile)} › .${className}`
    : dynamic
      ? 'sınıf çalışırken seçilir'
      : className
        ? `sınıf "${className}"`
        : 'sınıfsız'
  // The context is left out for a dynamic class.
  return needsContext && !dynamic ? `${source} · ${describeContext(needsContext)}` : source
}

/**
 * Width and height are unrounded pixels. Padding and radius are rounded numbers as text, without a
 * unit, so that equal looks compare as equal strings.
 */
export interface MeasuredAppearance {
  width: number
  height: number
  padding: string
  radius: string
  font: string
  background: string
  color: string
}

/** Converts a CSS length such as "12.34px" to a number with one decimal. Returns NaN if the text contains no number. */
export const parseLength = (text: string): number => Math.round(Number.parseFloat(text) * 10) / 10

function formatPaddingShorthand(top: string, right: string, bottom: string, left: string): string {
  // A side that can't be parsed counts as 0 instead of showing NaN.
  const [t, r, b, l] = [top, right, bottom, left].map((side) => String(parseLength(side) || 0))
  // Shortens as CSS does: 4, 8, 4, 8 gives "4 8" and four equal sides give one number. Other
  // combinations keep all four.
  if (t === b && r === l) return t === r ? `${t}` : `${t} ${r}`
  return `${t} ${r} ${b} ${l}`
}

export function measureAppearance(element: Element | null): MeasuredAppearance | null {
  const style = element && getComputedStyle(element)
  if (!style) return null
  const { width, height } = element.getBoundingClientRect()
  // An element without a box, such as one with display: none, has nothing to compare, so it counts
  // as not measured.
  if (!width || !height) return null
  return {
    width,
    height,
    padding: formatPaddingShorthand(
      style.paddingTop,
      style.paddingRight,
      style.paddingBottom,
      style.paddingLeft,
    ),
    radius: String(parseLength(style.borderTopLeftRadius) || 0),
    font: `${parseLength(style.fontSize)}px ${style.fontWeight}`,
    background: style.backgroundColor,
    color: style.color,
  }
}

/**
 * Describes how a hand-made control (`handMade`) differs in size, padding, font and colour from the design system's
 * component (`replacement`).
 */
export function describeDifferences(handMade: MeasuredAppearance, replacement: MeasuredAppearance): string[] {
  const length = (name: string, mine: number, theirs: number, less: string, more: string) => {
    // Rounds the difference, not the two sizes, and ignores it below 1px. The printed numbers can
    // therefore seem not to add up: 27.6 against 24.4 shows 28 and 24 but a difference of 3px.
    const by = Math.round(mine - theirs)
    return Math.abs(by) < 1
      ? null
      : `${name} ${Math.round(mine)} — ds ${Math.round(theirs)} (${Math.abs(by)}px daha ${by < 0 ? less : more})`
  }
  const text = (name: string, mine: string, theirs: string) =>
    mine === theirs ? null : `${name} ${mine} — ds ${theirs}`
  // Matching properties yield null and are filtered out, so two equal appearances give an empty
  // list. Colours are reported only as different, without their values.
  return [
    length('Yükseklik', handMade.height, replacement.height, 'alçak', 'yüksek'),
    length('Genişlik', handMade.width, replacement.width, 'dar', 'geniş'),
    text('İç boşluk', handMade.padding, replacement.padding),
    text('Köşe yarıçapı', handMade.radius, replacement.radius),
    text('Yazı', handMade.font, replacement.font),
    handMade.background === replacement.background ? null : 'Arka plan rengi farklı',
    handMade.color === replacement.color ? null : 'Yazı / ikon rengi farklı',
  ].filter((line) => line !== null)
}
