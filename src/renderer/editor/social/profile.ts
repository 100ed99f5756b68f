/*
 * Turns a board's brand into a profile to show and edit, and sorts the board's posts into a
 * preview of the published page. useBrandProfile builds the profile from the brand, the page's
 * name and the loaded list of brands; saveBrandProfile takes that object back and updates the
 * brand, or creates one and links the page and its posts to it. pickAndSaveBrandAvatar goes
 * through saveBrandProfile too, since a picture has to belong to a saved brand. Errors while
 * saving are shown as a toast, so callers get null or nothing instead of a rejection.
 */
import { useMemo } from 'react'
import { FieldGroup } from '../../../../engine/index.ts'
import { type Brand, findLogo, isPictureType, MAX_BRAND_IMAGE_BYTES } from '../../../shared/brands/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { bytesToBase64 } from '../../../shared/schema/index.ts'
import { findPlatformFormat, type PostData } from '../../../shared/social/index.ts'
import { normalizeForSearch } from '../../../shared/store/browse.ts'
import { splitGraphemes } from '../../../shared/text-rules.ts'
import { pickFiles } from '../../boot/pick-files.ts'
import { convertToPngIfSvg } from '../../brands/brand-images.ts'
import { brandsRepository, errorText, useBrands } from '../../brands/brands-repository.ts'
import { showToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { useDocumentVersion, useEditor } from '../controller/hooks.ts'
import { type BoardPost, canWritePosts, type SocialBoard, socialOf, useSocialBoard } from './board.ts'
import { useBoardBrand } from './board-brand.ts'
import { isLaterSlide } from './carousels.ts'
import { newStepRunner, writePageBrand } from './post-data.ts'
import { updatePostData } from './posts.ts'

/** Shows a board as the profile of its brand on a platform, with a preview of the published posts. */

export interface BrandProfile {
  brand: Brand | null
  name: string
  handle: string
  initial: string
  description: string
  avatar: { brandId: string; imageId: string } | null
  pageName: string
  /** Why the profile can't be edited on this device, or null if it can. */
  refusal: string | null
}

/**
 * Drops whatever isn't a letter, digit, underscore or dot, in any script. If nothing is left, the
 * fallback keeps the handle from being empty.
 */
export const handleOf = (name: string): string =>
  normalizeForSearch(name).replace(/[^\p{L}\p{N}_.]/gu, '') || 'yourbrand'

/**
 * The chosen avatar counts only while it is among the logos with the role 'logo'; an id that
 * matches none falls back to findLogo.
 */
function brandAvatar(brand: Brand | null): BrandProfile['avatar'] {
  if (!brand) return null
  const chosen = brand.logos.find(({ id, role }) => id === brand.avatar && role === 'logo') ?? findLogo(brand)
  return chosen && { brandId: brand.id, imageId: chosen.id }
}

const brandElsewhereText = () =>
  t('This board’s brand isn’t on this computer, so its profile can’t be edited here.')

function createBrandProfile(brand: Brand | null, pageName: string, isOnOtherDevice = false): BrandProfile {
  const name = brand?.name ?? (isOnOtherDevice ? t('Unknown brand') : t('Your brand'))
  // A grapheme, not a character, so an emoji or a letter with a combining mark stays whole.
  // Turkish rules make the i of "ipek" an İ; a blank name has no first grapheme and gives B.
  const [first] = splitGraphemes(name.trim())
  return {
    brand,
    name,
    pageName,
    handle: handleOf(name),
    initial: first?.segment.toLocaleUpperCase('tr') ?? 'B',
    description: brand?.description ?? '',
    avatar: brandAvatar(brand),
    refusal: isOnOtherDevice ? brandElsewhereText() : null,
  }
}

export function useBrandProfile(): BrandProfile {
  const { engine } = useEditor()
  const brand = useBoardBrand()
  const { page, brandId } = useSocialBoard()
  // While the list of brands is null nothing is known yet; without that check, a board would
  // briefly count as having its brand elsewhere.
  const isElsewhere = useBrands().brands !== null && !brand && !!brandId
  useDocumentVersion(FieldGroup.DETAILS)
  const pageName = (page && !engine.destroyed && engine.readNode(page, { fields: ['name'] })?.name) || ''
  return useMemo(() => createBrandProfile(brand, pageName, isElsewhere), [brand, pageName, isElsewhere])
}

type ProfilePatch = { name?: string; description?: string; avatar?: string | null }

/** Reads the board's brand from the store, even if the page hasn't loaded the list of brands yet. */
async function loadBoardBrand(ed: EditorController): Promise<Brand | null> {
  const { brandId } = socialOf(ed).get()
  // The board's own id goes first. Only that one makes a missing brand an error; an unknown id
  // from the interface state gives null, and saving then creates a brand.
  const id = brandId ?? ed.ui.get().socialBrandId
  const brand = id ? await brandsRepository().get(id) : null
  // the brand exists on another device, so don't replace it with a new one
  if (brandId && !brand) throw new Error(brandElsewhereText())
  return brand
}

/**
 * Saves changes to the board's brand. If the board has none, a brand is created. Returns its id, or null if nothing was
 * saved.
 */
export async function saveBrandProfile(
  ed: EditorController,
  { brand: shown, pageName }: BrandProfile,
  { name: given, ...patch }: ProfilePatch,
): Promise<string | null> {
  if (!canWritePosts(ed)) return null
  const repo = brandsRepository()
  try {
    const brand = shown ?? (await loadBoardBrand(ed))
    // A given name wins even when empty, as ?? skips only null and undefined; it then ends at the
    // check below. A blank page name gives the default.
    let name = (given ?? brand?.name ?? (pageName.trim() || t('Your brand'))).trim()
    if (!name) return brand?.id ?? null
    // the name of the page is only a default, so if another brand already has it, add a number
    if (!brand && given === undefined) {
      // Names are compared in their search form. With "Yaz" and "Yaz 2" taken, n goes from 2 to 3
      // and the result is "Yaz 3"; the number is added to the wanted name, so suffixes don't pile
      // up.
      const taken = new Set((await repo.list()).map((each) => normalizeForSearch(each.name)))
      const wanted = name
      for (let n = 2; taken.has(normalizeForSearch(name)); n++) name = `${wanted} ${n}`
    }
    const saved = await repo.saveBrand({ ...(brand && { id: brand.id }), name, ...patch })
    // The brand is saved by now: if the editor doesn't become free, the board isn't linked, but
    // the id is still returned. The board is read after the wait, as it may have changed
    // meanwhile.
    if (!brand && (await ed.whenFree())) {
      const { page, posts } = socialOf(ed).get()
      const writer = newStepRunner(ed)
      writer('Brand', () => {
        writePageBrand(ed, page, saved.id)
        // Posts that already have a brand keep it.
        const without = posts.filter(({ data }) => !data.brandId).map(({ id }) => id)
        updatePostData(ed, writer, without, { brandId: saved.id })
      })
    }
    return saved.id
  } catch (error) {
    showToast({ kind: 'error', message: errorText(error) })
    return null
  }
}

export async function pickAndSaveBrandAvatar(ed: EditorController, profile: BrandProfile): Promise<void> {
  if (!canWritePosts(ed)) return
  if (profile.refusal) return void showToast({ message: profile.refusal })
  const [picked] = await pickFiles('image/png,image/jpeg,image/webp,image/svg+xml', false)
  if (!picked) return
  try {
    // Converted before both checks, so an SVG is judged by the type and size of its PNG.
    const file = await convertToPngIfSvg(picked)
    if (!isPictureType(file.type)) throw new Error(t('Only PNG, JPEG and WebP pictures can be added'))
    if (file.size > MAX_BRAND_IMAGE_BYTES) throw new Error(t('Pictures are at most 20 MB'))
    const data = bytesToBase64(new Uint8Array(await file.arrayBuffer()))
    // The empty patch is there to get an id, and creates the brand if there is none. It comes
    // after the checks, so a refused picture leaves no new brand behind.
    const brandId = await saveBrandProfile(ed, profile, {})
    if (!brandId) return
    const repo = brandsRepository()
    const picture = await repo.addImage({ brandId, role: 'logo', name: file.name, data })
    const brand = await repo.get(brandId)
    if (brand) await repo.saveBrand({ id: brandId, name: brand.name, avatar: picture.id })
  } catch (error) {
    showToast({ kind: 'error', message: errorText(error) })
  }
}

// ---------------------------------------------------------------- the preview of published posts

export interface StoryRing {
  id: string
  name: string
  stories: readonly BoardPost[]
}
export interface PreviewProfile {
  feed: readonly BoardPost[]
  rings: readonly StoryRing[]
  approved: number
}

/**
 * A post whose format isn't found counts as no story, and so lands in the feed.
 */
const isStory = ({ data, width, height }: BoardPost): boolean =>
  findPlatformFormat(data.formatId, width, height)?.kind === 'story'

export function createPreviewProfile({ groups, posts }: SocialBoard): PreviewProfile {
  const feed: BoardPost[] = []
  const rings: StoryRing[] = []
  for (const { campaign, posts: own } of groups) {
    const stories = own.filter(isStory)
    // of a carousel, only the first slide appears in the feed
    feed.push(...own.filter((post) => !isStory(post) && !isLaterSlide(post.data)))
    if (stories.length)
      rings.push({ id: campaign?.id ?? 'none', name: campaign ? campaign.name : t('Stories'), stories })
  }
  return { feed, rings, approved: posts.filter(({ data }) => data.status === 'approved').length }
}

export interface PostDate {
  kind: 'published' | 'scheduled' | 'none'
  /** In ms since 1970. */
  at: number | null
}

/**
 * A post with both dates counts as published.
 */
export function postDate({ publishedAt, scheduledAt }: PostData): PostDate {
  if (publishedAt !== null) return { kind: 'published', at: publishedAt }
  return scheduledAt !== null ? { kind: 'scheduled', at: scheduledAt } : { kind: 'none', at: null }
}
