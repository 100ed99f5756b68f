import { parseVariantName } from '../components/variants.ts'
import { isObject } from '../json.ts'
import type { PluginData } from '../schema/index.ts'
import { PLATFORMS, type Platform } from './format-catalogue.ts'
import { findFormat } from './formats.ts'
import { readSocialRecord } from './post-data.ts'
import { parseSlot, type SlotData } from './slots.ts'

/**
 * A design for posts in several formats. It is stored in a component, or in a component set with one variant for each
 * format.
 */
export interface SocialTemplate {
  v: 1
  name: string
  /**
   * The id of the post format for each value of the variant property "Format". The id is empty if a variant isn't made
   * for a specific post format.
   */
  formats: Readonly<Record<string, string>>
  animated: boolean
  platforms: readonly Platform[]
  origin: 'starter' | 'owner'
}

/** The variant property that distinguishes the formats of a template. */
export const FORMAT_PROPERTY = 'Format'
const MOST_FORMATS = 100
const LONGEST = 200

/**
 * Reads a template from a stored record, which may come from an untrusted library. Returns null if the record isn't a
 * template.
 */
export function parseTemplate(value: unknown): SocialTemplate | null {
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

/**
 * Returns the id of the post format that a variant is made for. `variantValue` is the variant's value of the property
 * "Format". Returns null if the template doesn't contain this value.
 */
export const findFormatOfVariant = ({ formats }: SocialTemplate, variantValue: string): string | null =>
  Object.hasOwn(formats, variantValue) ? (formats[variantValue] ?? null) : null

export const formatPropertyValue = (variantName: string): string =>
  parseVariantName(variantName)?.find(([property]) => property === FORMAT_PROPERTY)?.[1] ?? ''

export interface TemplateVariant {
  id: string
  value: string
}

/**
 * Returns the variant for a format. If there is none, returns the variant with `fallbackVariantValue`, or else the
 * first one.
 */
export function chooseVariant(
  variants: readonly TemplateVariant[],
  template: SocialTemplate,
  formatId?: string | null,
  fallbackVariantValue?: string | null,
): TemplateVariant | null {
  const wanted = formatId && Object.entries(template.formats).find(([, id]) => id === formatId)?.[0]
  const named = (value: unknown) => variants.find((variant) => variant.value === value)
  return (wanted ? named(wanted) : undefined) ?? named(fallbackVariantValue) ?? variants[0] ?? null
}

interface WithData {
  pluginData?: readonly PluginData[]
}

/** Collects the slots among a template's layers. Layers with the same role and property form a single slot. */
export function collectTemplateSlots(nodes: readonly WithData[]): SlotData[] {
  const slots = new Map<string, SlotData>()
  for (const { pluginData } of nodes) {
    const slot = parseSlot(readSocialRecord(pluginData, 'slot'))
    if (slot) slots.set(`${slot.role} ${slot.property}`, slot)
  }
  return [...slots.values()]
}

export interface TemplateFilter {
  platform?: string | null
  formatId?: string | null
  animated?: boolean | null
}

/** Returns the id of a format that the template has for a platform, or null if it has none. */
export const findFormatForPlatform = ({ formats }: SocialTemplate, platform: string): string | null =>
  Object.values(formats).find((id) => findFormat(id)?.platform === platform) ?? null

export function matchesTemplateFilter(
  template: SocialTemplate,
  { platform, formatId, animated }: TemplateFilter,
): boolean {
  const formats = Object.values(template.formats)
  const isFor = (wanted: string) =>
    template.platforms.some((each) => each === wanted) || findFormatForPlatform(template, wanted) !== null
  if (platform && !isFor(platform)) return false
  if (formatId && !formats.includes(formatId)) return false
  return animated == null || animated === template.animated
}
