/*
 * Makes the Brand collection match the given brands: one mode for each, with colours, fonts and
 * logos, plus text styles bound to the font variables. `updateBrandLibrary` does the slow work
 * first, then opens one step in which `writeBrandLibrary` runs straight through. `ensureModes` has
 * to come first there, because each value is set in a brand's mode. Renames are found by comparing
 * the brands with the stored marker, so the marker is replaced only at the end. `mustRun` throws
 * on a refusal, which stops the remaining commands.
 */
import {
  brandColors,
  brandFonts,
  COLOR_SLOTS,
  modeName,
  ON_PRIMARY,
} from '../../../../shared/brands/colors.ts'
import type { Brand } from '../../../../shared/brands/records.ts'
import { hexToRgba } from '../../../../shared/design/color.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { LIMITS, type VarType } from '../../../../shared/variables/values.ts'
import type { EditorController } from '../../controller/controller.ts'
import { fresh } from '../../variables/variable-index.ts'
import type { Writer } from '../records.ts'
import { ensureLogoSet, importLogos, type Logos } from './logos.ts'
import { readMarker, renamedSince, writeMarker } from './marker.ts'
import { mustRun } from './run.ts'

export const BRAND_COLLECTION = 'Brand'
export const FONT_HEADING = 'Font/Heading'
export const FONT_BODY = 'Font/Body'
/**
 * `ensureVariable` compares full names, prefix included, so a changed prefix would create a second
 * set of colour variables.
 */
const COLOR_GROUP = 'Color/'

const TEXT_STYLES = [
  { name: 'Headline', font: FONT_HEADING, size: 64, lineHeight: 110, style: 'Bold' },
  { name: 'Subhead', font: FONT_HEADING, size: 40, lineHeight: 110, style: 'Bold' },
  { name: 'Body', font: FONT_BODY, size: 32, lineHeight: 140, style: 'Regular' },
  { name: 'Caption', font: FONT_BODY, size: 24, lineHeight: 140, style: 'Regular' },
] as const

/**
 * One mode a brand. A mode that is renamed, not made anew, keeps every post in every file bound to it. Answers the
 * collection and each brand's mode.
 */
export function ensureModes(
  ed: EditorController,
  brands: readonly Brand[],
  renamed: ReadonlyMap<string, string>,
): { collection: string; modes: ReadonlyMap<string, string> } {
  // Looked up anew on each use, because the commands below add, rename, delete and move modes.
  const find = () => fresh(ed).collections.find(({ name }) => name === BRAND_COLLECTION)
  if (!find()) mustRun(ed, 'CREATE_VARIABLE_COLLECTION', { name: BRAND_COLLECTION })
  const collection = find()!.id
  // Null if the brand wasn't renamed; `named(null)` then matches no mode.
  const oldName = (brand: Brand) => {
    const name = renamed.get(brand.id)
    return name === undefined ? null : modeName({ id: brand.id, name })
  }
  // Current and old names of all brands. A mode with one of these names may be claimed by a later
  // brand, so it isn't handed out as a leftover.
  const taken = new Set(brands.flatMap((brand) => [modeName(brand), oldName(brand) ?? modeName(brand)]))
  const modes = new Map<string, string>()
  for (const brand of brands) {
    const name = modeName(brand)
    const used = new Set(modes.values())
    // Modes already given away are left out, which makes swaps work. With m1 Red and m2 Blue, A
    // goes from Red to Blue and takes m1. That mode is now called Blue too, but B, formerly Blue,
    // can only find m2 and renames it Red.
    const left = find()!.modes.filter(({ id }) => !used.has(id))
    const named = (wanted: string | null) => left.find((mode) => mode.name === wanted)
    // the old name first: two brands may have swapped theirs
    const free = named(oldName(brand)) ?? named(name) ?? left.find((mode) => !taken.has(mode.name))
    if (free && free.name !== name) mustRun(ed, 'RENAME_VARIABLE_MODE', { collection, mode: free.id, name })
    // A mode is added only if no old, current or unclaimed one is left. With modes Red and Old and
    // brands Red and Green, Green takes over Old under its new name.
    modes.set(brand.id, free?.id ?? mustRun(ed, 'ADD_VARIABLE_MODE', { collection, name })[0]!)
  }
  const used = new Set(modes.values())
  // Runs after all brands have chosen, so leftovers could be reused first. Without brands nothing
  // is deleted, and the collection keeps its modes.
  for (const { id } of used.size ? find()!.modes : [])
    if (!used.has(id)) mustRun(ed, 'DELETE_VARIABLE_MODE', { collection, mode: id })
  // Puts the first brand's mode in front, the same brand whose fonts `writeBrandLibrary` gives to
  // the text styles. Undefined without brands, and then nothing moves.
  const first = brands[0] && modes.get(brands[0].id)
  if (first && find()!.modes[0]?.id !== first)
    mustRun(ed, 'MOVE_VARIABLE_MODE', { collection, mode: first, index: 0 })
  return { collection, modes }
}

/** Variables' names can't hold these. */
const variableName = (name: string) => name.replace(/[.{}]/g, ' ').replace(/\s+/g, ' ').trim()

function ensureVariable(ed: EditorController, collection: string, name: string, type: VarType): string {
  const known = fresh(ed).variables.find(
    (variable) => variable.collection === collection && variable.name === name && variable.type === type,
  )
  return known?.id ?? mustRun(ed, 'CREATE_VARIABLE', { collection, type, name })[0]!
}

function ensureTextStyle(ed: EditorController, name: string): string {
  const known = fresh(ed).styles.find((style) => style.kind === 'TEXT' && style.name === name)
  return known?.id ?? mustRun(ed, 'CREATE_STYLE', { type: 'TEXT', name })[0]!
}

/** Within an open step. What is there already is found again and only gets its values. */
export function writeBrandLibrary(ed: EditorController, brands: readonly Brand[], logos: Logos = new Map()) {
  const { engine } = ed
  // Has to be read before `writeMarker` below replaces the names that the renames are derived
  // from.
  const renamed = renamedSince(readMarker(ed), brands)
  const { collection, modes } = ensureModes(ed, brands, renamed)
  // `modes.get` can't miss here, as `ensureModes` gives each of these brands a mode.
  const set = (variable: string, brand: Brand, value: unknown) =>
    mustRun(ed, 'SET_VARIABLE_VALUE', { variable, mode: modes.get(brand.id)!, value })

  const colors = new Map(brands.map((brand) => [brand.id, brandColors(brand)]))
  const names = new Set([
    ...COLOR_SLOTS,
    ON_PRIMARY,
    ...[...colors.values()].flatMap((own) => [...own.keys()]),
  ])
  for (const name of names) {
    const variable = ensureVariable(ed, collection, COLOR_GROUP + (variableName(name) || 'Color'), 'COLOR')
    for (const brand of brands) {
      const own = colors.get(brand.id)!
      // A brand without this colour gets its own Primary, so switching modes doesn't leave it with
      // another brand's colour. If the hex text gives no colour, the value is left as it is.
      const color = hexToRgba(own.get(name) ?? own.get('Primary')!)
      if (color) set(variable, brand, color)
    }
  }

  const fonts = { [FONT_HEADING]: '', [FONT_BODY]: '' }
  for (const font of [FONT_HEADING, FONT_BODY] as const) {
    fonts[font] = ensureVariable(ed, collection, font, 'STRING')
    for (const brand of brands) {
      const { heading, body } = brandFonts(brand)
      set(fonts[font], brand, font === FONT_HEADING ? heading : body)
    }
  }
  // Without brands, an empty font list still yields families for the text styles.
  const first = brandFonts(brands[0] ?? { fonts: [] })
  const styles = TEXT_STYLES.map(({ name, font, size, lineHeight, style }) => {
    const id = ensureTextStyle(ed, name)
    const family = font === FONT_HEADING ? first.heading : first.body
    engine.setProps([id], {
      fontSize: size,
      lineHeight: { value: lineHeight, units: 'PERCENT' },
      fontName: { family, style, postscript: '' },
    })
    // The variable's id comes from the loop above, so the fonts must be written before the styles.
    mustRun(ed, 'BIND_VARIABLE', { refs: [id], target: 'FONT_FAMILY', variable: fonts[font] })
    return id
  })

  const logoSet = ensureLogoSet(ed, brands, logos, renamed)
  writeMarker(ed, brands)
  return { collection, modes, logoSet, styles }
}

export async function updateBrandLibrary(
  ed: EditorController,
  writer: Writer,
  brands: readonly Brand[],
): Promise<void> {
  if (brands.length > LIMITS.modes)
    throw new Error(
      t('The brands library has room for {n} brands. Remove some, then update it.', { n: LIMITS.modes }),
    )
  // Loaded before the step opens, since the writer's callback is synchronous. If `whenFree` then
  // answers false, the file's variables and styles aren't written.
  const logos = await importLogos(ed, brands)
  if (!(await ed.whenFree())) return
  writer('Update brands library', () => writeBrandLibrary(ed, brands, logos))
}
