import type {
  AnnotationCategoryColor,
  AnnotationCategoryPreset,
  Color,
  EngineAnnotationCategories,
  EngineAnnotationCategory,
  GuidText,
} from '../schema/index.ts'

export const CATEGORY_COLORS: Readonly<Record<AnnotationCategoryColor, string>> = {
  GREEN: '#14ae5c',
  BLUE: '#0d99ff',
  PURPLE: '#9747ff',
  PINK: '#ff24bd',
  RED: '#f24822',
  ORANGE: '#ffa629',
  YELLOW: '#e6a800',
  GRAY: '#757575',
}

type Preset = Exclude<AnnotationCategoryPreset, 'NONE'>
const PRESETS: Readonly<Record<Preset, { label: string; color: AnnotationCategoryColor }>> = {
  DEVELOPMENT: { label: 'Development', color: 'BLUE' },
  BEHAVIOR: { label: 'Behavior', color: 'PURPLE' },
  ACCESSIBILITY: { label: 'Accessibility', color: 'GREEN' },
  CONTENT: { label: 'Content', color: 'ORANGE' },
}
/** The default categories, for documents that don't store any categories. */
const DEFAULT_PRESETS = Object.keys(PRESETS) as Preset[]

const presetOf = (name: string | undefined): Preset | null =>
  name !== undefined && Object.hasOwn(PRESETS, name) ? (name as Preset) : null
const isCategoryColor = (name: string | undefined): name is AnnotationCategoryColor =>
  name !== undefined && Object.hasOwn(CATEGORY_COLORS, name)

export interface NoteCategory {
  /** The category's id, or null until it is stored. */
  id: GuidText | null
  preset: Preset | null
  label: string
  color: AnnotationCategoryColor
  /** Whether the category was created in this document, or is a changed preset. */
  custom: boolean
  /** A colour that other programs may have stored. It is kept, but not used. */
  customColor?: Color
}

export function decodeCategories(
  storedCategories: EngineAnnotationCategories | null | undefined,
): NoteCategory[] {
  if (!storedCategories?.items)
    return DEFAULT_PRESETS.map((preset) => ({ id: null, preset, ...PRESETS[preset], custom: false }))
  return storedCategories.items.map(({ id = null, preset: name, custom }) => {
    const preset = presetOf(name)
    return {
      id,
      preset,
      label: custom?.label || (preset ? PRESETS[preset].label : 'Untitled'),
      color: isCategoryColor(custom?.color) ? custom.color : preset ? PRESETS[preset].color : 'GREEN',
      custom: custom !== undefined,
      ...(custom?.customColor && { customColor: custom.customColor }),
    }
  })
}

/** Returns a colour for a new category that no other category has, or the first colour if all are used. */
export const unusedCategoryColor = (
  categories: readonly Pick<NoteCategory, 'color'>[],
): AnnotationCategoryColor => {
  const colors = Object.keys(CATEGORY_COLORS) as AnnotationCategoryColor[]
  return colors.find((color) => !categories.some((category) => category.color === color)) ?? colors[0]
}

/**
 * Prepares categories for storage. Returns the categories with new ids where they had none, and the record to store in
 * the document.
 */
export function encodeCategories(categories: readonly NoteCategory[], newId: () => GuidText) {
  const named = categories.map((category) => ({ ...category, id: category.id ?? newId() }))
  const items = named.map(({ id, preset, label, color, custom, customColor }): EngineAnnotationCategory => {
    const plain = preset && !custom && label === PRESETS[preset].label && color === PRESETS[preset].color
    return {
      id,
      preset: preset ?? 'NONE',
      ...(!plain && { custom: { color, label, ...(customColor && { customColor }) } }),
    }
  })
  return { list: named, json: { version: 3, items } satisfies EngineAnnotationCategories }
}

/**
 * Returns a function that creates ids for categories. The ids contain random numbers, which are higher than the numbers
 * in the session's layer ids, so the two can't collide.
 */
export function createCategoryIdGenerator(
  sessionID: number | undefined,
  takenIds: readonly (GuidText | null)[],
): () => GuidText {
  const used = new Set(takenIds)
  return () => {
    for (;;) {
      const id = `${sessionID ?? 1}:${2 ** 30 + Math.floor(Math.random() * (2 ** 30 - 1))}`
      if (used.has(id)) continue
      used.add(id)
      return id
    }
  }
}
