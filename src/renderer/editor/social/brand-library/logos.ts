import { brandModeName } from '../../../../shared/brands/colors.ts'
import { type Brand, findLogo } from '../../../../shared/brands/records.ts'
import { parseVariantName } from '../../../../shared/components/variants.ts'
import { IDENTITY_MATRIX } from '../../../../shared/geometry/matrix.ts'
import { NEW_LAYER_DEFAULTS } from '../../../../shared/look/new-layer-defaults.ts'
import { base64ToBytes } from '../../../../shared/schema/index.ts'
import { brandsRepository } from '../../../brands/brands-repository.ts'
import type { EditorController } from '../../controller/controller.ts'
import { createNode } from '../../controller/create-layers.ts'
import type { ImportedImage } from '../../images/import-media.ts'
import { createImagePaint } from '../../images/paints.ts'
import { runCommandOrThrow } from './run-or-throw.ts'

const LOGO_PAGE = 'Logos'
export const LOGO_SET = 'Logo'
/** The variant property of the logo component. Its values are the names of the brands. */
export const BRAND_PROPERTY = 'Brand'

/** Longer side of a logo, in px. */
const LOGO_SIDE = 400
const VARIANT_GAP = 40
const SET_PAD = 20

/** The imported logos by brand id. Null for a brand without a logo. */
export type LogosByBrand = ReadonlyMap<string, ImportedImage | null>

/** Imports the logos of brands into the file. Brands whose logo can't be read are missing in the result. */
export async function importLogos(ed: EditorController, brands: readonly Brand[]): Promise<LogosByBrand> {
  const logos = new Map<string, ImportedImage | null>()
  for (const brand of brands) {
    const logo = findLogo(brand)
    const found = logo && ed.images.store && (await importLogo(ed, brand, logo.id).catch(() => null))
    if (found || !logo) logos.set(brand.id, found || null)
  }
  return logos
}

async function importLogo(
  ed: EditorController,
  brand: Brand,
  imageId: string,
): Promise<ImportedImage | null> {
  const { data, mime } = await brandsRepository().image(brand.id, imageId)
  const name = findLogo(brand)?.name || `${brand.name}.${mime.split('/')[1]}`
  const file = new File([base64ToBytes(data) as Uint8Array<ArrayBuffer>], name, { type: mime })
  return (await ed.images.importFiles([file])).images[0] ?? null
}

function fittedLogoSize(image: ImportedImage | null | undefined): { x: number; y: number } {
  if (!image) return { x: LOGO_SIDE, y: LOGO_SIDE }
  const scale = LOGO_SIDE / Math.max(image.width, image.height)
  return { x: Math.max(1, Math.round(image.width * scale)), y: Math.max(1, Math.round(image.height * scale)) }
}

function ensurePage(ed: EditorController, name: string): string {
  const found = ed.engine.pages().find((page) => page.name === name)
  return found?.guid ?? runCommandOrThrow(ed, 'CREATE_PAGE', { name })[0]!
}

interface Variant {
  id: string
  /** The brand's name, or null if the variant's name doesn't contain it. */
  value: string | null
}

function readLogoVariants({ engine }: EditorController, logoSetId: string): Variant[] {
  const ids = engine.readNode(logoSetId, { fields: [], childIds: true })?.childIds ?? []
  return engine.readNodes(ids, { fields: ['name'] }).map(({ guid, name }) => ({
    id: guid,
    value: parseVariantName(name ?? '')?.find(([property]) => property === BRAND_PROPERTY)?.[1] ?? null,
  }))
}

function findLogoSet({ engine }: EditorController, pageId: string): string | null {
  const ids = engine.readNode(pageId, { fields: [], childIds: true })?.childIds ?? []
  const rows = engine.readNodes(ids, { fields: ['name', 'isStateGroup'] })
  return rows.find(({ name, isStateGroup }) => name === LOGO_SET && isStateGroup)?.guid ?? null
}

function createLogoSet(ed: EditorController, pageId: string, brands: readonly Brand[]): string {
  const { engine } = ed
  const frames = brands.map((brand, at) =>
    createNode(ed, pageId, {
      ...NEW_LAYER_DEFAULTS.FRAME,
      name: `${BRAND_PROPERTY}=${brandModeName(brand)}`,
      fillPaints: [],
      size: { x: LOGO_SIDE, y: LOGO_SIDE },
      transform: { ...IDENTITY_MATRIX, m02: at * (LOGO_SIDE + VARIANT_GAP) },
    }),
  )
  runCommandOrThrow(ed, 'CREATE_COMPONENT', { refs: frames, mode: frames.length > 1 ? 'MULTIPLE' : 'SINGLE' })
  const [set] = runCommandOrThrow(ed, 'COMBINE_AS_VARIANTS', { refs: frames })
  engine.setProps([set!], { name: LOGO_SET })
  return set!
}

/**
 * Creates or updates the logo component, which has one variant for each brand. Returns its id, or null if there are no
 * brands. Variants of renamed brands are found by the old names. Variants of the brands in `removedNames` are deleted,
 * all others stay.
 */
export function syncLogoSet(
  ed: EditorController,
  brands: readonly Brand[],
  logos: LogosByBrand,
  oldNames: ReadonlyMap<string, string>,
  removedNames: ReadonlySet<string> = new Set(),
): string | null {
  const { engine } = ed
  const { pageId, refs } = engine.getSelection()
  const page = ensurePage(ed, LOGO_PAGE)
  try {
    engine.setCurrentPage(page)
    const found = findLogoSet(ed, page)
    const names = new Set(brands.map(brandModeName))
    const leaves = ({ value }: Variant) => value !== null && removedNames.has(value) && !names.has(value)
    if (!brands.length && (!found || readLogoVariants(ed, found).every(leaves))) {
      if (found) runCommandOrThrow(ed, 'DELETE', { refs: [found] })
      return null
    }
    const set = found ?? createLogoSet(ed, page, brands)
    const before = readLogoVariants(ed, set)
    const edit = (oldValue: string, newValue: string) =>
      runCommandOrThrow(ed, 'EDIT_COMPONENT_PROPERTY', {
        refs: [set],
        prop: BRAND_PROPERTY,
        oldValue,
        newValue,
      })
    const has = (value: string) => readLogoVariants(ed, set).some((variant) => variant.value === value)
    // rename the variants to the brands' ids first, because two brands may have swapped their names
    const moving = brands.filter(({ id }) => {
      const old = oldNames.get(id)
      const value = old !== undefined && brandModeName({ id, name: old })
      if (!value || !has(value)) return false
      edit(value, id)
      return true
    })
    for (const brand of moving) edit(brand.id, brandModeName(brand))
    for (const brand of brands) {
      const name = brandModeName(brand)
      if (has(name)) continue
      const last = readLogoVariants(ed, set).at(-1)!
      const [made] = runCommandOrThrow(ed, 'ADD_VARIANT', { refs: [last.id] })
      runCommandOrThrow(ed, 'SET_VARIANT_PROPERTIES', { refs: [made!], values: { [BRAND_PROPERTY]: name } })
    }
    const left = readLogoVariants(ed, set).filter(leaves)
    if (left.length) runCommandOrThrow(ed, 'DELETE', { refs: left.map(({ id }) => id) })
    updateLogoVariants(ed, set, brands, logos, new Set(found && before.map(({ id }) => id)))
    return set
  } finally {
    if (engine.readNode(pageId, { fields: [] })) engine.setCurrentPage(pageId)
    engine.setSelection(engine.readNodes(refs, { fields: [] }).map(({ guid }) => guid))
  }
}

/**
 * Updates the logos and puts all variants into one row, in the order of `brands`. If some variants belong to other
 * devices, the present order is kept instead.
 */
function updateLogoVariants(
  ed: EditorController,
  logoSetId: string,
  brands: readonly Brand[],
  logos: LogosByBrand,
  existingVariantIds: ReadonlySet<string>,
): void {
  const { engine } = ed
  const variants = readLogoVariants(ed, logoSetId).map((variant) => ({
    ...variant,
    ...engine.readNode(variant.id, { fields: ['transform', 'size'] }),
    at: brands.findIndex((brand) => brandModeName(brand) === variant.value),
  }))
  const isShared = variants.some(({ at }) => at < 0)
  const placeOf = ({ id, at, transform }: (typeof variants)[number]) =>
    !isShared ? at : existingVariantIds.has(id) ? (transform?.m02 ?? 0) : Number.POSITIVE_INFINITY
  let x = SET_PAD
  let tallest = 0
  for (const variant of variants.sort((a, b) => placeOf(a) - placeOf(b) || a.at - b.at)) {
    const brand = brands[variant.at]
    const logo = brand && logos.get(brand.id)
    // don't change a logo if its brand only exists on another device, or if the logo can't be read now
    const isKept = !brand || (logo === undefined && existingVariantIds.has(variant.id))
    const size = isKept ? (variant.size ?? fittedLogoSize(null)) : fittedLogoSize(logo)
    engine.setProps([variant.id], {
      ...(!isKept && { size, fillPaints: logo ? [createImagePaint(logo.hash, logo, logo.name)] : [] }),
      transform: { ...IDENTITY_MATRIX, ...variant.transform, m02: x, m12: SET_PAD },
    })
    x += size.x + VARIANT_GAP
    tallest = Math.max(tallest, size.y)
  }
  engine.setProps([logoSetId], { size: { x: x - VARIANT_GAP + SET_PAD, y: tallest + 2 * SET_PAD } })
}
