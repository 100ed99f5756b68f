import { useEffect, useState } from 'react'
import type { Picks, StoreClient } from '../../../../../shared/store/index.ts'
import { type DocumentView, renderLayerPngWithSize, viewDocument } from '../../../sides/document-view.ts'

export type SideName = 'base' | 'main' | 'branch' | 'merged'

interface PreviewVersions {
  previewId: string
  mainHeadSeq: number
  branchHeadSeq: number
}

/**
 * The documents that a merge compares, such as the main file and the branch. Each document is loaded into a separate
 * engine, which exists until `destroy()` is called.
 */
export class MergeDocuments {
  readonly #sides = new Map<string, Promise<DocumentView>>()
  #ended = false

  constructor(
    private readonly branches: Pick<StoreClient['branches'], 'openSide'>,
    private readonly image: DocumentView['image'],
  ) {}

  /** Returns one of the compared documents. It is loaded once and reused until the main file or the branch changes. */
  side(
    { previewId, mainHeadSeq, branchHeadSeq }: PreviewVersions,
    name: SideName,
    picks?: Picks,
  ): Promise<DocumentView> {
    const key = `${name} ${mainHeadSeq} ${branchHeadSeq}${picks ? ` ${JSON.stringify(picks)}` : ''}`
    const known = this.#sides.get(key)
    if (known) return known
    // Each side is a whole document in memory, so keep only the latest merge result.
    if (picks) this.#end((other) => other.startsWith(`${name} `))
    const opening = this.#open(previewId, name, picks)
    this.#sides.set(key, opening)
    // If loading fails, the next request tries again.
    opening.catch(() => this.#sides.get(key) === opening && this.#sides.delete(key))
    return opening
  }

  async #open(previewId: string, name: SideName, picks?: Picks): Promise<DocumentView> {
    const { snapshot } = await this.branches.openSide(previewId, name, picks)
    if (this.#ended) throw new Error('closed')
    const side = await viewDocument(this.image, (engine) => engine.loadKiwi(snapshot))
    if (!this.#ended) return side
    side.end()
    throw new Error('closed')
  }

  destroy(): void {
    this.#ended = true
    this.#end(() => true)
  }

  #end(isIncluded: (key: string) => boolean) {
    for (const [key, side] of this.#sides) {
      if (!isIncluded(key)) continue
      this.#sides.delete(key)
      side.then(
        ({ end }) => end(),
        () => {},
      )
    }
  }
}

export interface SideImage {
  url: string
  width: number
  height: number
}
/** The state of a layer's image. `picture` is null if the layer doesn't exist on this side. */
export type SideImageState =
  { state: 'loading' } | { state: 'ready'; picture: SideImage | null } | { state: 'error'; message: string }

const LOADING: SideImageState = { state: 'loading' }

async function renderSideImage(
  docs: MergeDocuments,
  versions: PreviewVersions,
  side: SideName,
  layerId: string,
  picks?: Picks,
): Promise<SideImage | null> {
  const found = await renderLayerPngWithSize(await docs.side(versions, side, picks), layerId)
  if (!found) return null
  const { bytes, ...size } = found
  const url = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: 'image/png' }))
  // Decode the image before it is shown, because it would flicker otherwise.
  const image = new Image()
  image.src = url
  await image.decode().catch(() => {})
  return { ...size, url }
}

/**
 * Renders a layer as it is on one side of a merge. The merge result also needs `picks`, the side chosen for each
 * conflict; while they are null, nothing is rendered.
 */
export function useSideImage(
  docs: MergeDocuments,
  versions: PreviewVersions,
  side: SideName,
  layerId: string,
  picks?: Picks | null,
): SideImageState {
  const key = `${versions.previewId} ${side} ${layerId} ${picks ? JSON.stringify(picks) : ''}`
  const [{ of, shot }, setShot] = useState({ of: key, shot: LOADING })
  useEffect(() => {
    if (picks === null) return
    let wanted = true
    let url: string | undefined
    renderSideImage(docs, versions, side, layerId, picks).then(
      (picture) => {
        // The component no longer needs the image: release its memory.
        if (!wanted) return picture && URL.revokeObjectURL(picture.url)
        url = picture?.url
        setShot({ of: key, shot: { state: 'ready', picture } })
      },
      (error: Error) => wanted && setShot({ of: key, shot: { state: 'error', message: error.message } }),
    )
    return () => {
      wanted = false
      if (url) URL.revokeObjectURL(url)
    }
  }, [docs, key])
  return of === key ? shot : LOADING
}
