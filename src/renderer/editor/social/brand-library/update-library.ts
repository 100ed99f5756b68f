/*
 * Brings the brands' colours, fonts, text styles and logos into the open file as one undo step.
 * `updateBrandLibrary` checks the room for modes, loads the logos and waits for the editor first,
 * so the step's callback has nothing to await. Within the step the marker is read first and
 * updated last, so name conflicts, renames and modes are worked out from the earlier state.
 * Variables and styles are looked up before one is created, so a repeated update fills the same
 * ones. A separate pass then gives colours a value in modes that the brands' own values didn't
 * reach.
 */
import {
  brandColorsWithFallbacks,
  brandFonts,
  COLOR_SLOTS,
  ON_PRIMARY,
} from '../../../../shared/brands/colors.ts'
import type { Brand } from '../../../../shared/brands/records.ts'
import { hexToRgba } from '../../../../shared/design/color.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { VARIABLE_LIMITS, type VarType } from '../../../../shared/variables/values.ts'
import type { EditorController } from '../../controller/controller.ts'
import { reloadLocalAssets } from '../../variables/variable-index.ts'
import type { UndoStepRunner } from '../post-data.ts'
import { writeAndRefitLogos } from '../templates/fill-posts.ts'
import { brandNamesFromOtherDevices, syncBrandModes } from './brand-modes.ts'
import { importLogos, type LogosByBrand, syncLogoSet } from './logos.ts'
import {
  oldNamesInLibrary,
  readMarker,
  resolveBrandNameConflicts,
  updateMarker,
  withoutRemovedBrands,
} from './marker.ts'
import { runCommandOrThrow } from './run-or-throw.ts'

export const FONT_HEADING = 'Font/Heading'
export const FONT_BODY = 'Font/Body'
const COLOR_GROUP = 'Color/'

/**
 * Line heights are percentages of the size: 64 at 110 gives 70.4, and 32 at 140 gives 44.8.
 * `ensureTextStyle` finds a style again by `name`, so another name here creates a new style and
 * leaves the earlier one in the file.
 */
const TEXT_STYLES = [
  { name: 'Headline', font: FONT_HEADING, size: 64, lineHeight: 110, style: 'Bold' },
  { name: 'Subhead', font: FONT_HEADING, size: 40, lineHeight: 110, style: 'Bold' },
  { name: 'Body', font: FONT_BODY, size: 32, lineHeight: 140, style: 'Regular' },
  { name: 'Caption', font: FONT_BODY, size: 24, lineHeight: 140, style: 'Regular' },
] as const

/** Replaces characters that names of variables can't contain. */
const cleanVariableName = (name: string) => name.replace(/[.{}]/g, ' ').replace(/\s+/g, ' ').trim()

/**
 * Collection, name and type must all agree, so a text variable is never taken for a colour of the
 * same name. The assets are read again on each call because earlier commands of the step may have
 * added variables.
 */
function ensureVariable(ed: EditorController, collectionId: string, name: string, type: VarType): string {
  const known = reloadLocalAssets(ed).variables.find(
    (variable) => variable.collection === collectionId && variable.name === name && variable.type === type,
  )
  return known?.id ?? runCommandOrThrow(ed, 'CREATE_VARIABLE', { collection: collectionId, type, name })[0]!
}

function ensureTextStyle(ed: EditorController, name: string): string {
  const known = reloadLocalAssets(ed).styles.find((style) => style.kind === 'TEXT' && style.name === name)
  return known?.id ?? runCommandOrThrow(ed, 'CREATE_STYLE', { type: 'TEXT', name })[0]!
}

/**
 * Writes the colours, fonts, text styles and logos of the brands to the library. Call it in an open undo step. Existing
 * variables and styles are kept and get new values. Brands of other devices stay as they are, except those whose modes
 * are in `removedNames`.
 */
function writeBrandLibrary(
  ed: EditorController,
  allBrands: readonly Brand[],
  logos: LogosByBrand,
  removedNames: ReadonlySet<string>,
) {
  const { engine } = ed
  // Conflicts, renames and the final `updateMarker` all start from this one marker, so it has to
  // be read before anything changes.
  const marker = withoutRemovedBrands(readMarker(ed), removedNames)
  const brands = resolveBrandNameConflicts(marker, allBrands)
  const renamed = oldNamesInLibrary(marker, brands)
  const { collection, modes, added } = syncBrandModes(ed, brands, renamed, removedNames)
  // Must be taken before the first `ensureVariable`: an id that is missing here belongs to a
  // variable created in this run.
  const known = new Set(reloadLocalAssets(ed).variables.map(({ id }) => id))
  const written = new Set<string>()
  const set = (variable: string, brand: Brand, value: unknown) => {
    const mode = modes.get(brand.id)!
    written.add(`${variable} ${mode}`)
    runCommandOrThrow(ed, 'SET_VARIABLE_VALUE', { variable, mode, value })
  }

  const colors = new Map(brands.map((brand) => [brand.id, brandColorsWithFallbacks(brand)]))
  // The union of all names, so that each brand gets a value even for a colour that another brand
  // defines. If A has Gold and B's map lacks it, B's mode of Color/Gold gets B's Primary.
  const names = new Set([
    ...COLOR_SLOTS,
    ON_PRIMARY,
    ...[...colors.values()].flatMap((own) => [...own.keys()]),
  ])
  for (const name of names) {
    // `Sky.{Light}` becomes Color/Sky Light. A name with nothing left after cleaning, such as
    // `{}`, becomes Color/Color.
    const variable = ensureVariable(
      ed,
      collection,
      COLOR_GROUP + (cleanVariableName(name) || 'Color'),
      'COLOR',
    )
    for (const brand of brands) {
      const own = colors.get(brand.id)!
      const color = hexToRgba(own.get(name) ?? own.get('Primary')!)
      // A colour that can't be parsed stays out of `written`, so the pass below may still fill it.
      if (color) set(variable, brand, color)
    }
  }
  // Needs the complete `written`, so it follows the loop. A new Color/Gold gets a value in the
  // modes of other devices' brands, and a new mode gets one for colours that only those brands
  // have. Existing variables keep their values in existing modes.
  fillMissingColors(
    ed,
    collection,
    (variable, mode) => (!known.has(variable) || added.has(mode)) && !written.has(`${variable} ${mode}`),
  )

  const fonts = { [FONT_HEADING]: '', [FONT_BODY]: '' }
  for (const font of [FONT_HEADING, FONT_BODY] as const) {
    fonts[font] = ensureVariable(ed, collection, font, 'STRING')
    for (const brand of brands) {
      const { heading, body } = brandFonts(brand)
      set(fonts[font], brand, font === FONT_HEADING ? heading : body)
    }
  }
  const styles = TEXT_STYLES.map(({ name, font, size, lineHeight, style }) => {
    const id = ensureTextStyle(ed, name)
    // Read from the first mode and not from `brands[0]`, because that mode may belong to a brand
    // of another device.
    const family = textInFirstMode(ed, fonts[font]) || brandFonts({ fonts: [] }).body
    engine.setProps([id], {
      fontSize: size,
      lineHeight: { value: lineHeight, units: 'PERCENT' },
      fontName: { family, style, postscript: '' },
    })
    runCommandOrThrow(ed, 'BIND_VARIABLE', { refs: [id], target: 'FONT_FAMILY', variable: fonts[font] })
    return id
  })

  const logoSet = syncLogoSet(ed, brands, logos, renamed, removedNames)
  updateMarker(ed, marker, brands, ({ id }) => logos.has(id))
  return { collection, modes, logoSet, styles }
}

/** Uses a brand's primary colour for all colours that the brand doesn't define. */
function fillMissingColors(
  ed: EditorController,
  collectionId: string,
  isUnset: (variable: string, mode: string) => boolean,
): void {
  const colors = reloadLocalAssets(ed).variables.filter(
    (variable) =>
      variable.collection === collectionId &&
      variable.type === 'COLOR' &&
      variable.name.startsWith(COLOR_GROUP),
  )
  const primary = colors.find(({ name }) => name === `${COLOR_GROUP}Primary`)
  // The value comes from the same mode, so a gap gets the primary colour of its own brand. Without
  // Color/Primary the inner loop has no entries, which is why `primary!` holds.
  for (const { id } of colors)
    for (const [mode, value] of primary?.values ?? [])
      if (id !== primary!.id && isUnset(id, mode) && value.kind === 'literal')
        runCommandOrThrow(ed, 'SET_VARIABLE_VALUE', { variable: id, mode, value: value.value })
}

/** Returns the value of a text variable in the first mode of its collection. */
function textInFirstMode(ed: EditorController, variableId: string): string {
  const { collections, variables } = reloadLocalAssets(ed)
  const found = variables.find(({ id }) => id === variableId)
  const mode = collections.find(({ id }) => id === found?.collection)?.modes[0]
  // `mode` is set only if the variable was found, so `found!` holds. An unknown variable, a
  // collection without modes or a value that isn't a literal gives an empty string.
  const value = mode && found!.values.get(mode.id)
  return value?.kind === 'literal' ? String(value.value) : ''
}

/**
 * Updates the brand library in the open file. `removedNames` has the names of other devices' brands to remove, as
 * `brandNamesFromOtherDevices` returns them. Returns the names of the brands whose logo couldn't be read.
 */
export async function updateBrandLibrary(
  ed: EditorController,
  runStep: UndoStepRunner,
  brands: readonly Brand[],
  removedNames: readonly string[] = [],
): Promise<string[]> {
  // Staying brands of other devices need modes too: 3 brands here and 2 staying take up 5.
  const staying = brandNamesFromOtherDevices(ed, brands).filter((name) => !removedNames.includes(name))
  if (brands.length + staying.length > VARIABLE_LIMITS.modes)
    throw new Error(
      t('The brands library has room for {n} brands. Remove some, then update it.', {
        n: VARIABLE_LIMITS.modes,
      }),
    )
  const logos = await importLogos(ed, brands)
  // Nothing was written in this case, so the empty list doesn't mean that all logos were read.
  if (!(await ed.whenFree())) return []
  runStep('Update brands library', () =>
    writeAndRefitLogos(ed, () => void writeBrandLibrary(ed, brands, logos, new Set(removedNames))),
  )
  return brands.filter(({ id }) => !logos.has(id)).map(({ name }) => name)
}
