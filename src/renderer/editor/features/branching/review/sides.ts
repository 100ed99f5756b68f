import { useEffect, useState } from 'react'
import type { StoreClient } from '../../../../../shared/store/index.ts'
import { documentSide, type Side, sizedPicture } from '../../../sides/side.ts'

export type SideName = 'base' | 'main' | 'branch'

interface Heads {
  previewId: string
  mainHeadSeq: number
  branchHeadSeq: number
}

/** The documents of a merge, each in an engine of its own, for as long as the window is open. */
export class SideDocs {
  readonly #sides = new Map<string, Promise<Side>>()
  #ended = false

  constructor(
    private readonly branches: Pick<StoreClient['branches'], 'openSide'>,
    private readonly image: Side['image'],
  ) {}

  /** A new preview of the same heads has the same documents. */
  side({ previewId, mainHeadSeq, branchHeadSeq }: Heads, name: SideName): Promise<Side> {
    const key = `${name} ${mainHeadSeq} ${branchHeadSeq}`
    const known = this.#sides.get(key)
    if (known) return known
    const opening = this.#open(previewId, name)
    this.#sides.set(key, opening)
    // another look tries again
    opening.catch(() => this.#sides.get(key) === opening && this.#sides.delete(key))
    return opening
  }

  async #open(previewId: string, name: SideName): Promise<Side> {
    const { snapshot } = await this.branches.openSide(previewId, name)
    if (this.#ended) throw new Error('closed')
    const side = await documentSide(this.image, (engine) => engine.loadKiwi(snapshot))
    if (!this.#ended) return side
    side.end()
    throw new Error('closed')
  }

  destroy(): void {
    this.#ended = true
    for (const side of this.#sides.values())
      side.then(
        ({ end }) => end(),
        () => {},
      )
    this.#sides.clear()
  }
}

export interface Picture {
  url: string
  width: number
  height: number
}
/** `picture` is null where the side has no such layer. */
export type Shot =
  { state: 'loading' } | { state: 'ready'; picture: Picture | null } | { state: 'error'; message: string }

const LOADING: Shot = { state: 'loading' }

async function shoot(docs: SideDocs, heads: Heads, side: SideName, layer: string): Promise<Picture | null> {
  const found = await sizedPicture(await docs.side(heads, side), layer)
  if (!found) return null
  const { bytes, ...size } = found
  const url = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: 'image/png' }))
  // shown before it is unpacked it would flash empty
  const image = new Image()
  image.src = url
  await image.decode().catch(() => {})
  return { ...size, url }
}

/** A layer's picture on one side. */
export function useShot(docs: SideDocs, heads: Heads, side: SideName, layer: string): Shot {
  const key = `${heads.previewId} ${side} ${layer}`
  const [{ of, shot }, setShot] = useState({ of: key, shot: LOADING })
  useEffect(() => {
    let wanted = true
    let url: string | undefined
    shoot(docs, heads, side, layer).then(
      (picture) => {
        // nobody else would ever let go of it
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
