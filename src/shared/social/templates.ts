import { parseVariantName } from '../components/variants.ts'
import { isObject } from '../json.ts'
import type { PluginData } from '../schema/index.ts'
import { PLATFORMS, type Platform } from './catalogue.ts'
import { formatById } from './formats.ts'
import { readSocial } from './records.ts'
import { type SlotData, slotIn } from './slots.ts'

/** A component, or a set of them, that is one design of posts in several formats. */
export interface SocialTemplate {
  v: 1
  name: string
  /** The variants' values of the format property, each with the format that it is for: "" for none. */
  formats: Readonly<Record<string, string>>
  animated: boolean
  platforms: readonly Platform[]
  origin: 'starter' | 'owner'
}

/** The variants' property. */
export const FORMAT_PROPERTY = 'Format'
const MOST_FORMATS = 100
const LONGEST = 200

/** Null for what is no template. They come with other people's libraries. */
export function templateIn(value: unknown): SocialTemplate | null {
  if (!isObject(value) || !isObject(value.formats)) return null
  const formats = Object.entries(value.formats)
    .filter((entry): entry is [string, string] => typeof entry[1] === 'string')
    .slice(0, MOST_FORMATS)
  if (!formats.length) return null
  const platforms: readonly unknown[] = Array.isArray(value.platforms) ? value.platforms : []
  return {
    v: 1,
    name: typeof value.name === 'string' ? value.name.slice(0, LONGEST) : '',
    formats: Object.fromEntries(formats),
    animated: value.animated === true,
    platforms: PLATFORMS.filter((platform) => platforms.includes(platform)),
    origin: value.origin === 'starter' ? 'starter' : 'owner',
  }
}

/** Which format a variant is for; null when the template doesn't say. */
export const formatOfVariant = ({ formats }: SocialTemplate, value: string): string | null =>
  Object.hasOwn(formats, value) ? (formats[value] ?? null) : null

export const formatValue = (variantName: string): string =>
  parseVariantName(variantName)?.find(([property]) => property === FORMAT_PROPERTY)?.[1] ?? ''

export interface TemplateVariant {
  id: string
  value: string
}

/** The one for the format, else the one with that value, else the first. */
export function pickVariant(
  variants: readonly TemplateVariant[],
  template: SocialTemplate,
  formatId?: string | null,
  variantValue?: string | null,
): TemplateVariant | null {
  const wanted = formatId && Object.entries(template.formats).find(([, id]) => id === formatId)?.[0]
  const named = (value: unknown) => variants.find((variant) => variant.value === value)
  return (wanted ? named(wanted) : undefined) ?? named(variantValue) ?? variants[0] ?? null
}

interface WithData {
  pluginData?: readonly PluginData[]
}

/** The slots among layers, one for each role and property. */
export function templateSlotsIn(nodes: readonly WithData[]): SlotData[] {
  const slots = new Map<string, SlotData>()
  for (const { pluginData } of nodes) {
    const slot = slotIn(readSocial(pluginData, 'slot'))
    if (slot) slots.set(`${slot.role} ${slot.property}`, slot)
  }
  return [...slots.values()]
}

export interface TemplateFilter {
  platform?: string | null
  formatId?: string | null
  animated?: boolean | null
}

/** The one that a template is made for among a platform's; null when it has none for it. */
export const formatOn = ({ formats }: SocialTemplate, platform: string): string | null =>
  Object.values(formats).find((id) => formatById(id)?.platform === platform) ?? null

export function templateMatches(
  template: SocialTemplate,
  { platform, formatId, animated }: TemplateFilter,
): boolean {
  const formats = Object.values(template.formats)
  const isFor = (wanted: string) =>
    template.platforms.some((each) => each === wanted) || formatOn(template, wanted) !== null
  if (platform && !isFor(platform)) return false
  if (formatId && !formats.includes(formatId)) return false
  return animated == null || animated === template.animated
}
