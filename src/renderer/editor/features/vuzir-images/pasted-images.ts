/*
 * Fetches the images that a Vuzir paste only names by hash, and connects them to the pasted
 * layers. Hashes already in the image store are skipped, and the rest become one pending download.
 * It runs at once if the client is connected, and otherwise waits in `ui.vuzirConnect` until the
 * dialog runs it. Downloaded bytes go into the store, which may file them under another hash, and
 * then the document is rewritten to use that hash. The engine can be destroyed during a wait, so
 * this is checked again before the interface is touched.
 */
import type { VuzirPasteReport } from '../../../../shared/clipboard/index.ts'
import { mapNestedValues } from '../../../../shared/document/index.ts'
import { tp } from '../../../../shared/i18n/index.ts'
import { detectImageType } from '../../../../shared/media/detect-file-type.ts'
import { decodeMessage, encodeMessage, MODEL, type NodeChange } from '../../../../shared/schema/index.ts'
import type { VuzirErrorCode, VuzirFailure, VuzirImages } from '../../../../shared/vuzir/calls.ts'
import { dismissToast, showToast, updateToast } from '../../../design/index.ts'
import { getVuzirClient, type VuzirClient } from '../../../vuzir/client.ts'
import {
  fetchedImagesText,
  type ImageFetchOutcome,
  type PendingImages,
  vuzirErrorText,
} from '../../../vuzir/texts.ts'
import type { EditorController } from '../../controller/controller.ts'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    vuzirConnect?: ConnectPrompt | null
  }
}

/**
 * What the connection dialog needs to finish an interrupted paste. `reason` is set only when a
 * download failed with one of the `TOKEN_ERRORS`, and is absent when the client wasn't connected
 * to begin with.
 */
export interface ConnectPrompt {
  client: VuzirClient
  pending: PendingImages
  reason?: VuzirErrorCode
}

/**
 * The toast is dismissed as soon as the download ends, so this limit matters only for downloads
 * that take longer.
 */
const PROGRESS_TOAST_MS = 60_000
/** Errors that the user may be able to fix by entering another access token. */
const TOKEN_ERRORS: ReadonlySet<VuzirErrorCode> = new Set([
  'no-token',
  'invalid-token',
  'expired',
  'no-access',
])

/**
 * Completes a paste from Vuzir: downloads the images of the pasted layers, and tells the user how many instances became
 * frames.
 */
export async function handleVuzirPasteReport(ed: EditorController, report: VuzirPasteReport): Promise<void> {
  if (report.detached > 0) {
    showToast({
      message: tp(
        report.detached,
        "An instance was pasted as a frame: its main component wasn't copied.",
        "{n} instances were pasted as frames: their main components weren't copied.",
      ),
    })
  }
  if (report.images.length > 0) await downloadPastedImages(ed, report.fileKey, report.images)
}

export async function downloadPastedImages(
  ed: EditorController,
  fileKey: string | undefined,
  imageHashes: readonly string[],
  client = getVuzirClient(),
): Promise<void> {
  // The lookups run in parallel but keep the order of `imageHashes`, so `here[i]` belongs to
  // `imageHashes[i]`.
  const here = await Promise.all(imageHashes.map(async (hash) => !!(await ed.images.store?.get(hash))))
  const missing = imageHashes.filter((_, i) => !here[i])
  if (missing.length === 0 || ed.engine.destroyed) return
  // Images are requested by file, so without a file key there is nothing to ask the service for.
  if (!fileKey) {
    const message = tp(
      missing.length,
      'An image from Vuzir couldn’t be pasted. Copy it in Vuzir as PNG and paste it here.',
      '{n} images from Vuzir couldn’t be pasted. Copy them in Vuzir as PNG and paste them here.',
    )
    showToast({ message })
    return
  }
  // Nothing is downloaded until `run` is called, either below or later through the connection
  // prompt.
  const pending: PendingImages = {
    count: missing.length,
    async run(onProgress) {
      // A rejected request becomes an ordinary failure, so callers handle one kind of result.
      // `failed` isn't a token error and therefore ends in an error toast.
      const answer = await client
        .images(fileKey, missing, onProgress)
        .catch((): VuzirFailure => ({ ok: false, error: 'failed' }))
      if (!answer.ok) return answer
      const stored = await storeImagesAndUpdateHashes(ed, answer.value.images)
      // Images that the service didn't return count as missing, and so do those that couldn't be
      // stored. With 2 requested and 1 stored, the result is 1 brought and 1 missing.
      return { ok: true, brought: stored, missing: missing.length - stored }
    },
  }
  // A failed status request counts as not connected, so the user gets the dialog.
  const status = await client.status().catch(() => null)
  if (ed.engine.destroyed) return
  if (!status?.connected) return ed.ui.set({ vuzirConnect: { client, pending } })
  const toast = showToast({
    message: tp(missing.length, 'Bringing {n} image from Vuzir…', 'Bringing {n} images from Vuzir…'),
    duration: PROGRESS_TOAST_MS,
    spinner: true,
  })
  const outcome = await pending.run((done, total) => updateToast(toast, { progress: done / total }))
  dismissToast(toast)
  if (ed.engine.destroyed) return
  // The same `pending` is handed over, so the dialog can repeat the download with another token.
  if (!outcome.ok && TOKEN_ERRORS.has(outcome.error))
    ed.ui.set({ vuzirConnect: { client, pending, reason: outcome.error } })
  else showImageFetchResult(outcome, client.kind === 'web')
}

function showImageFetchResult(outcome: ImageFetchOutcome, isWebClient: boolean): void {
  if (outcome.ok)
    showToast({ message: fetchedImagesText(outcome), kind: outcome.missing ? 'default' : 'success' })
  else showToast({ message: vuzirErrorText(outcome.error, isWebClient), kind: 'error' })
}

/**
 * Stores the downloaded images and returns how many were stored. If the store gives an image another hash, the layers
 * that use the image are updated.
 */
async function storeImagesAndUpdateHashes(
  ed: EditorController,
  images: VuzirImages['images'],
): Promise<number> {
  const { store } = ed.images
  const renames = new Map<string, string>()
  const stored: string[] = []
  for (const { hash, bytes } of images) {
    // The type comes from the bytes themselves. An image of an unrecognised type, or one that the
    // store rejects, is skipped without stopping the others.
    const mime = detectImageType(bytes)
    const kept = mime && (await store?.put(bytes, mime).catch(() => null))
    if (!kept) continue
    stored.push(kept)
    if (kept !== hash) renames.set(hash, kept)
  }
  if (renames.size > 0 && (await ed.whenFree())) replaceImageHashes(ed, renames)
  // Announces the requested hashes as well as the new ones. If `a` was stored as `k`, the list is
  // `k`, `a`, while the returned count stays 1.
  ed.images.handleArrivedImages([...stored, ...renames.keys()])
  return stored.length
}

const IMAGES: ReadonlySet<string> = new Set(['Image'])
/**
 * Each byte needs two digits: 10 becomes `0a`. Without the padding, the result wouldn't match the
 * keys of the rename map.
 */
const hex = (bytes: Uint8Array) => Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')

/** Replaces image hashes throughout the document, including those in styled text and in overrides of instances. */
function replaceImageHashes(ed: EditorController, newHashByOld: ReadonlyMap<string, string>): void {
  const { nodeChanges = [], blobs } = decodeMessage(ed.engine.encodeDocumentKiwi())
  const changes = nodeChanges.flatMap((node): NodeChange[] => {
    const next = mapNestedValues(MODEL, 'NodeChange', node, IMAGES, (_, image) => {
      const name = image.hash instanceof Uint8Array && newHashByOld.get(hex(image.hash))
      // Turns the hexadecimal name back into bytes, two digits at a time, so 40 digits give 20
      // bytes. An image without a renamed hash is returned as the same object, which the identity
      // checks below rely on.
      return name
        ? { ...image, hash: Uint8Array.from(name.match(/../g)!, (byte) => Number.parseInt(byte, 16)) }
        : image
    }) as Record<string, unknown>
    if (next === node) return []
    // Sends only the top-level fields that changed, compared by identity. A new hash deep in
    // styled text therefore sends the whole `textData` field.
    const changed = Object.entries(next).filter(([field, value]) => value !== node[field as keyof NodeChange])
    return [{ guid: node.guid, ...Object.fromEntries(changed) }]
  })
  if (changes.length === 0) return
  const message = { type: 'NODE_CHANGES', sessionID: 0, nodeChanges: changes, blobs } as const
  ed.engine.applyChangesKiwi(encodeMessage(message), 'system')
}
