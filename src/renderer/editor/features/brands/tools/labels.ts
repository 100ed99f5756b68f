/*
 * Reads label texts from a product's photos and adds the new ones to the product as unconfirmed
 * suggestions. `readAndSaveLabels` checks the brand, the product, its photos and the AI bridge
 * before it spends anything on the model. The answer is then parsed and merged into a freshly read
 * product, which is saved only if something was added. Usage is recorded for failed runs too.
 */
import { creditsFor } from '../../../../../shared/ai/actions.ts'
import type { AiRunUsage } from '../../../../../shared/ai/images.ts'
import type { Brand, Product, ProductLabel } from '../../../../../shared/brands/records.ts'
import { isObject } from '../../../../../shared/json.ts'
import { normalizeForSearch } from '../../../../../shared/store/browse.ts'
import { getStoreClient } from '../../../../../store/page/index.ts'
import { brandsRepository, errorText } from '../../../../brands/brands-repository.ts'
import { bridgeFor } from '../../../../files/desktop.ts'
import { rejectCall } from '../../../agents/calls/tool-env.ts'
import { type AiRunApi, runAiRequest } from '../../../ai/run-once.ts'
import { shrinkForModel } from '../../../images/scale.ts'

/** Reads the texts on a product's label from its photos, with a language model. */

const MAX_PHOTOS = 8
/** The maximum length of the longer side of photos that the model receives, in px. */
const MAX_PHOTO_SIDE = 1024

const LABELS_SYSTEM =
  "You read product labels from photos. You write down the texts printed on the product's label exactly as they are printed: the same letters, capitals, accents and Turkish letters (İ ı Ş ş Ğ ğ Ü ü Ö ö Ç ç), numbers and units. Answer only with JSON."

const LABELS_SCHEMA = {
  type: 'object',
  properties: {
    texts: {
      type: 'array',
      items: {
        type: 'object',
        properties: { text: { type: 'string' }, tier: { enum: ['sharp', 'soft'] } },
        required: ['text', 'tier'],
      },
    },
  },
  required: ['texts'],
}

/**
 * The shape is left out if it is empty. The count must be the number of images actually sent, not
 * of all the product's images.
 */
export function buildLabelPrompt(
  brandName: string,
  { name, shape }: Pick<Product, 'name' | 'shape'>,
  imageCount: number,
) {
  return [
    `Brand: ${brandName}. Product: ${name}.${shape ? ` Shape: ${shape}.` : ''}`,
    `The ${imageCount} attached picture${imageCount === 1 ? ' shows' : 's show'} this product and its label. List every text printed on the label, one entry per line of text or per short phrase, in reading order, skipping any text you can't read for certain.`,
    `Give each text a tier. "sharp": the texts that must always be written exactly: the product name, the brand name, the volume or weight ("20 L", "500 ml"), the slogan or product type if it is large. "soft": everything else, the small print: ingredients, usage directions, warnings, addresses, certificates, barcodes' digits, contact lines.`,
    `Answer with {"texts": [{"text": "...", "tier": "sharp" | "soft"}]}.`,
  ].join('\n')
}

type ReadLabel = Pick<ProductLabel, 'text' | 'tier'>

/**
 * Tolerates bad entries but not a useless answer. Entries without text are skipped, and an unknown
 * tier such as "large" becomes "soft", so a text is marked as one that must be exact only if the
 * model said so. If no text remains, it throws.
 */
export function parseLabelResponse(response: unknown): ReadLabel[] {
  if (!isObject(response) || !Array.isArray(response.texts)) throw new Error('The answer has no `texts`')
  const found = response.texts.flatMap((entry: unknown): ReadLabel[] => {
    const { text, tier } = isObject(entry) ? entry : {}
    const line = typeof text === 'string' ? text.trim() : ''
    return line ? [{ text: line, tier: tier === 'sharp' ? 'sharp' : 'soft' }] : []
  })
  if (found.length === 0) throw new Error('No label text was read')
  return found
}

/**
 * Used only for comparison; the labels keep their own spelling and spacing.
 */
const normalizeText = (text: string) => normalizeForSearch(text).replace(/\s+/g, ' ').trim()

/**
 * Adds texts that were read from photos to a product's label texts. Existing texts stay unchanged, because the user may
 * have written or corrected them.
 */
export function mergeReadLabels(existingLabels: readonly ProductLabel[], readLabels: readonly ReadLabel[]) {
  const seen = new Set(existingLabels.map(({ text }) => normalizeText(text)))
  const added = readLabels.filter(({ text }) => {
    const key = normalizeText(text)
    // `add` returns the set, which is truthy, so a new key is remembered and kept in one step.
    // This also drops repeats within the read texts: the first one wins, with its tier.
    return !seen.has(key) && seen.add(key)
  })
  return { labels: [...existingLabels, ...added], isNew: added.length > 0 }
}

async function readLabelsWithModel(api: AiRunApi, brand: Brand, product: Product): Promise<ReadLabel[]> {
  // Label photos come before packshots, so the limit cuts packshots first: of 6 label photos and 5
  // packshots, all 6 and the first 2 are sent.
  const chosen = (['label', 'packshot'] as const)
    .flatMap((role) => product.images.filter((image) => image.role === role))
    .slice(0, MAX_PHOTOS)
  const images: { name: string; data: string }[] = []
  // Load one photo at a time, because camera photos need much memory.
  for (const [at, { id, role }] of chosen.entries()) {
    const { data } = await shrinkForModel(await brandsRepository().image(brand.id, id), MAX_PHOTO_SIDE)
    // The number counts through both roles: one label photo and two packshots become `label-1`,
    // `packshot-2` and `packshot-3`.
    images.push({ name: `${role}-${at + 1}`, data })
  }
  let usage: AiRunUsage | undefined
  // Stays null if the request or the parsing throws. The `finally` block takes that as the sign of
  // a failed run.
  let read: ReadLabel[] | null = null
  try {
    const answer = await runAiRequest(
      api,
      {
        runId: crypto.randomUUID(),
        action: 'rewrite',
        images,
        schema: LABELS_SCHEMA,
        system: LABELS_SYSTEM,
        prompt: buildLabelPrompt(brand.name, product, images.length),
      },
      {
        onEvent: (event) => {
          if (event.type === 'usage') usage = event.usage
        },
      },
    )
    read = parseLabelResponse(answer.json ?? JSON.parse(answer.text))
    return read
  } finally {
    const { input = 0, output = 0, providerId = 'auto', model, credits } = usage ?? {}
    const ok = read !== null
    // Credits reported by the run take precedence over the calculated ones. A run that failed
    // after reporting usage still has a cost; one that failed without any usage costs 0.
    const cost = usage || ok ? (credits ?? creditsFor('rewrite', { input, output })) : 0
    // Not awaited, and a rejection is ignored, so that a failure to record can't lose the labels
    // or hide the real error.
    getStoreClient()
      .ai.record({
        action: 'rewrite',
        providerId,
        ...(model && { model }),
        input,
        output,
        images: images.length,
        credits: cost,
        fileKey: null,
        orgId: null,
        local: false,
        ok,
      })
      .catch(() => {})
  }
}

/**
 * Works in the order of cost: lookups, then the model, then the save. Rejections before the `try`
 * reach the caller as worded, while those inside it get the prefix of the `catch` block.
 */
export async function readAndSaveLabels(brandId: string, productId: string) {
  // Used before and after the model run, since the brand or product may have been deleted in
  // between.
  const productIn = (brand: Brand | null) =>
    (brand ?? rejectCall("That brand isn't in the library")).products.find(({ id }) => id === productId) ??
    rejectCall("That product isn't in the library")
  const repo = brandsRepository()
  const brand = await repo.get(brandId)
  const product = productIn(brand)
  if (!product.images.some(({ role }) => role === 'label' || role === 'packshot'))
    rejectCall(`${product.name} has no pictures yet: add a product photo or a label close-up first`)
  const api = bridgeFor.editor()?.ai as AiRunApi | undefined
  if (!api) return rejectCall("The text model isn't available here (reading labels needs the desktop app)")
  try {
    const read = await readLabelsWithModel(api, brand!, product)
    // Read the product again: the user may have changed its label texts while the model was working.
    const now = productIn(await repo.get(brandId))
    const { labels, isNew } = mergeReadLabels(now.labels, read)
    const { id, name } = now
    // New texts reset the confirmation, because the owner hasn't seen them yet. Without new texts
    // nothing is saved, and an earlier confirmation stands.
    const saved = isNew ? await repo.saveProduct({ id, brandId, name, labels, labelsConfirmed: false }) : now
    return {
      productId,
      labels: saved.labels,
      labelsConfirmed: saved.labelsConfirmed,
      note: isNew
        ? 'Suggestions read from the photos: ask the owner to confirm or edit them.'
        : 'The photos show nothing that the label texts lack.',
    }
  } catch (error) {
    // `translateToolError` in `../actions.ts` recognizes this exact prefix and translates the rest
    // separately, so both must change together.
    return rejectCall(`Reading the label failed: ${errorText(error)}`)
  }
}
