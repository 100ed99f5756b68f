import type { Brand } from '../../../shared/brands/records.ts'
import {
  type CellColumn,
  type CsvPost,
  createPostData,
  findBrandAndProduct,
  findFormat,
  isTextRole,
  type PostData,
  type SlotRole,
} from '../../../shared/social/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { runKeepingSelection } from '../controller/select.ts'
import { arrangePosts } from './arrange.ts'
import { isBoardShown, readBoard } from './board.ts'
import { positionForNewPost } from './new-post-position.ts'
import { newSocialId, readCampaigns, type UndoStepRunner, writeCampaigns } from './post-data.ts'
import { nameFromHeadline } from './post-names.ts'
import { updatePostData } from './posts.ts'
import {
  applyBrandToPosts,
  copyBrandFromOtherPosts,
  fillPostSlots,
  type SlotValues,
} from './templates/fill-posts.ts'
import { createTemplatePost } from './templates/posts-from-templates.ts'
import { importProductPhotos, showPhotoProblems } from './templates/product-photos.ts'
import { ensureTemplateInFile } from './templates/template-list.ts'

/**
 * Creates many posts at once from a CSV file. Also changes many posts at once, with cells that were pasted into a
 * table.
 */

/** Distance between new posts, in page units. */
const POST_GAP = 80

export interface ImportOptions {
  /** Key of the template from which the posts are created. */
  key: string
  brands: readonly Brand[]
  /** Id of the brand for rows in which no brand of `brands` is named. The brand itself needn't be on this device. */
  brandId: string | null
  /** Name of the new campaign that the posts belong to. */
  name: string
  formats: readonly string[]
}

/** Creates a post for each row and format, in a new campaign and as one undo step. Returns their ids, row by row. */
export async function importCsvPosts(
  ed: EditorController,
  runStep: UndoStepRunner,
  rows: readonly CsvPost[],
  { key, brands, brandId, name, formats }: ImportOptions,
): Promise<string[]> {
  const { node, data } = await ensureTemplateInFile(ed, key)
  const matched = rows.map((row) => ({ row, ...findBrandAndProduct(row, brands, brandId) }))
  const shown = matched.flatMap(({ brand, product }) =>
    brand && product ? [{ brandId: brand.id, productId: product.id }] : [],
  )
  const found = await importProductPhotos(ed, shown)
  if (!(await ed.whenFree())) return []
  // the template may have been deleted while the photos were loading
  if (!ed.engine.readNode(node, { fields: [] })) throw new Error(`No template ${key}`)

  const make = () =>
    runKeepingSelection(ed, () => {
      const { page } = ed.store
      const campaign = { id: newSocialId(), name, created: Date.now(), brandId }
      writeCampaigns(ed, page, [...readCampaigns(ed, page), campaign])
      const board = readBoard(ed, page)
      const first = findFormat(formats[0]) ?? { width: 1080, height: 1080 }
      // put all posts into one row below the existing ones; a board then moves them into its grids
      const bottom = Math.max(0, ...board.posts.map(({ y, height }) => y + height + POST_GAP))
      const start = isBoardShown(ed)
        ? { x: 0, y: bottom }
        : positionForNewPost(ed, board, { campaignId: campaign.id, formatId: formats[0] ?? '', ...first })
      let { x } = start
      const made: string[] = []
      const wearing = new Map<Brand | null, string[]>()
      for (const { row, brand, product } of matched) {
        const picture = product && found.photos.get(product.id)
        for (const formatId of formats) {
          const record: PostData = {
            ...createPostData(formatId, {
              brandId: brand?.id ?? brandId,
              campaignId: campaign.id,
              productIds: product ? [product.id] : [],
            }),
            caption: row.caption,
            hashtags: row.hashtags,
            altText: row.altText,
          }
          const format = findFormat(formatId)
          // name each post after its content, because exported files are named after their posts
          const name = nameFromHeadline(row.values.headline || product?.name) || format?.name
          const options = { key, node, data, formatId, at: { x, y: start.y }, record, name }
          const id = createTemplatePost(ed, page, options)
          fillPostSlots(ed, id, row.values, picture)
          x += (format?.width ?? first.width) + POST_GAP
          made.push(id)
          wearing.set(brand, [...(wearing.get(brand) ?? []), id])
        }
      }
      for (const [brand, ids] of wearing)
        if (brand) applyBrandToPosts(ed, ids, brand)
        else if (brandId) copyBrandFromOtherPosts(ed, ids, brandId)
      arrangePosts(ed)
      return made
    })
  const posts = runStep('Import CSV', () => ed.engine.together(make))
  showPhotoProblems(found)
  return posts
}

/** A value that was pasted into the table of posts. */
export interface PastedCell {
  /** Id of the post. */
  id: string
  column: CellColumn
  value: string
}

/**
 * Writes pasted cells into posts, as one undo step. Returns the roles of texts that weren't changed because their
 * template locks them.
 */
export function pasteCellsIntoPosts(
  ed: EditorController,
  runStep: UndoStepRunner,
  cells: readonly PastedCell[],
): SlotRole[] {
  if (!cells.length) return []
  const posts = new Map<string, Map<CellColumn, string>>()
  for (const { id, column, value } of cells)
    posts.set(id, (posts.get(id) ?? new Map<CellColumn, string>()).set(column, value))
  const locked = new Set<SlotRole>()
  runStep('Paste cells', () => {
    for (const [id, own] of posts) {
      const values: SlotValues = {}
      const patch: Partial<PostData> = {}
      for (const [column, value] of own) {
        if (isTextRole(column)) values[column] = value
        else if (column === 'hashtags') patch.hashtags = value.split(/[\s,]+/)
        else patch[column === 'alt' ? 'altText' : column] = value
      }
      for (const role of fillPostSlots(ed, id, values).locked) locked.add(role)
      if (Object.keys(patch).length) updatePostData(ed, runStep, [id], patch)
    }
  })
  return [...locked]
}
