import { useEffect, useRef, useState } from 'react'
import type { EnginePixels } from '../../../../../../engine/index.ts'
import type { Insets } from '../../../../../shared/social/index.ts'
import { safeAreaOf } from '../../../../../shared/social/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { layerThumbnailsOf } from '../../../layers/layer-thumbnails.ts'
import { whenIdle } from '../../../session/scheduling.ts'
import type { BoardPost } from '../../../social/board.ts'
import { isPostCenterInView } from '../../../social/board-camera.ts'
import { SAFE_COLORS } from '../toolbar/safe-area-appearance.ts'

/** Length in px of the longer side of the image in which colours are counted. */
const SAMPLE_SIDE_PX = 96
/** Time in ms to wait after the last change before colours are counted again. */
const DELAY_MS = 600
const IDLE_MS = 2000
/** A colour is suitable for marking the bands at a post's edges if it covers less than this fraction of them. */
const MAX_SHARE = 0.15

export type Tone = (typeof SAFE_COLORS)[number]['id']

export const safeAreaBandsOf = ({ data, size }: BoardPost): Insets =>
  safeAreaOf(data.formatId, size.x, size.y).insets

/** Returns the hue of a colour in degrees, where red is 0. Null for greys and very dark colours. */
function hueOfVividColor(r: number, g: number, b: number): number | null {
  const most = Math.max(r, g, b)
  const spread = most - Math.min(r, g, b)
  if (most < 0.3 || spread < 0.35 * most) return null
  const sixth =
    most === r ? ((g - b) / spread + 6) % 6 : most === g ? (b - r) / spread + 2 : (r - g) / spread + 4
  return sixth * 60
}

const isInHueRange = (hue: number, [from, to]: readonly [number, number]) =>
  from < to ? hue >= from && hue < to : hue >= from || hue < to

/**
 * Returns a colour for marking the bands at a post's edges. It is the first colour that hardly occurs there in the
 * post's image, so that the marks stand out.
 */
export function contrastingTone(
  { pixels, width, height }: Pick<EnginePixels, 'width' | 'height'> & { pixels: ArrayLike<number> },
  postSize: { width: number; height: number },
  safeAreaInsets: Insets,
): Tone {
  const [kx, ky] = [width / Math.max(1, postSize.width), height / Math.max(1, postSize.height)]
  const counts = new Map<Tone, number>()
  let total = 0
  for (let y = 0; y < height; y++) {
    const isAcross = y < safeAreaInsets.top * ky || y >= height - safeAreaInsets.bottom * ky
    for (let x = 0; x < width; x++) {
      if (!isAcross && x >= safeAreaInsets.left * kx && x < width - safeAreaInsets.right * kx) continue
      total++
      const at = (y * width + x) * 4
      const hue = hueOfVividColor(pixels[at]! / 255, pixels[at + 1]! / 255, pixels[at + 2]! / 255)
      if (hue === null) continue
      for (const { id, hues } of SAFE_COLORS)
        if (isInHueRange(hue, hues)) counts.set(id, (counts.get(id) ?? 0) + 1)
    }
  }
  const count = ({ id }: { id: Tone }) => counts.get(id) ?? 0
  if (!total) return 'red'
  const free = SAFE_COLORS.find((tone) => count(tone) / total < MAX_SHARE)
  return (free ?? SAFE_COLORS.reduce((least, tone) => (count(tone) < count(least) ? tone : least))).id
}

const measureTone = ({ engine }: EditorController, post: BoardPost): Tone => {
  try {
    const picture = engine.renderNodeThumbnailPixels({ node: post.id, maxSize: SAMPLE_SIDE_PX })
    return picture
      ? contrastingTone(picture, { width: post.size.x, height: post.size.y }, safeAreaBandsOf(post))
      : 'red'
  } catch {
    return 'red'
  }
}

interface Measured {
  /** Version of the post's image for which the tone was determined. */
  version: number
  tone: Tone
}

/**
 * Returns the colour in which to mark the bands at the edges of each visible post. The map is only replaced when a
 * colour has changed.
 */
export function useContrastingBandTones(
  ed: EditorController,
  boardPosts: readonly BoardPost[],
): ReadonlyMap<string, Tone> {
  const [tones, setTones] = useState<ReadonlyMap<string, Tone>>(new Map())
  const measured = useRef(new Map<string, Measured>())
  useEffect(() => {
    if (!boardPosts.length) return
    const known = measured.current
    const pictures = layerThumbnailsOf(ed)
    let timer: ReturnType<typeof setTimeout> | undefined
    let cancelIdle = () => {}
    const later = () => {
      clearTimeout(timer)
      cancelIdle()
      timer = setTimeout(next, DELAY_MS)
    }
    const next = () => {
      if (ed.engine.destroyed) return
      if (ed.isUserDragging) return later()
      const { zoom } = ed.engine.getCamera()
      const view = { ...ed.engine.viewCenter(), zoom }
      const row = boardPosts.find(
        (post) => known.get(post.id)?.version !== pictures.version(post.id) && isPostCenterInView(view, post),
      )
      if (!row) return setTones((now) => (areTonesEqual(now, known) ? now : tonesIn(known)))
      // process one post at a time, because drawing its image takes a while without a graphics card
      cancelIdle = whenIdle(() => {
        if (ed.engine.destroyed) return
        known.set(row.id, { version: pictures.version(row.id), tone: measureTone(ed, row) })
        next()
      }, IDLE_MS)
    }
    later()
    const offs = [
      ed.store.subscribe('camera', later),
      ed.engine.on('DOCUMENT_CHANGED', later),
      ed.engine.on('PEER_CHANGED', later),
    ]
    return () => {
      clearTimeout(timer)
      cancelIdle()
      for (const off of offs) off()
    }
  }, [ed, boardPosts])
  return tones
}

const tonesIn = (known: ReadonlyMap<string, Measured>) =>
  new Map([...known].map(([id, { tone }]) => [id, tone] as const))
const areTonesEqual = (now: ReadonlyMap<string, Tone>, known: ReadonlyMap<string, Measured>) =>
  now.size === known.size && [...known].every(([id, { tone }]) => now.get(id) === tone)
