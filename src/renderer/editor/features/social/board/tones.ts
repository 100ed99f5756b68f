/*
 * Chooses a colour for the bands over each post that is rare in the part of the picture beneath
 * them. `useBandTones` waits for a pause in changes, then renders one visible post at a time as a
 * small picture, in which `bandTone` counts the hues under the bands. Results stay in a ref
 * together with the picture's version, so a post is measured again only after its picture has
 * changed. Components get the new tones once no visible post is left to measure.
 */
import { useEffect, useRef, useState } from 'react'
import type { EnginePixels } from '../../../../../../engine/index.ts'
import type { Insets } from '../../../../../shared/social/index.ts'
import { safeAreaOf } from '../../../../../shared/social/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { layerThumbnailsOf } from '../../../layers/thumbnails.ts'
import { whenIdle } from '../../../session/idle.ts'
import type { BoardPost } from '../../../social/board.ts'
import { shows } from '../../../social/camera.ts'
import { SAFE_COLORS } from '../toolbar/safe-area-look.ts'

/** A colour for the bands over a post that its picture doesn't have there. */

/** Of the longer side, in px. */
const SAMPLE = 96
/** After the last change. */
const DELAY_MS = 600
const IDLE_MS = 2000
/** A tone that covers less of the bands is free. */
const SHARE = 0.15

export type Tone = (typeof SAFE_COLORS)[number]['id']

export const bandsOf = ({ data, size }: BoardPost): Insets => safeAreaOf(data.formatId, size.x, size.y).insets

/** In degrees round the wheel, red at 0; null for greys and what is nearly black. */
function hueOf(r: number, g: number, b: number): number | null {
  const most = Math.max(r, g, b)
  const spread = most - Math.min(r, g, b)
  // Dark and greyish pixels have no usable hue. These checks also catch a spread of 0, by which
  // the next step would divide.
  if (most < 0.3 || spread < 0.35 * most) return null
  // Adding 6 keeps reds with more blue than green positive: (230, 20, 30) gives −0.05 + 6 = 5.95,
  // so about 357°.
  const sixth =
    most === r ? ((g - b) / spread + 6) % 6 : most === g ? (b - r) / spread + 2 : (r - g) / spread + 4
  return sixth * 60
}

/**
 * The end is exclusive. A range whose start is above its end passes through 0: [340, 20] contains
 * 350 and 10.
 */
const isIn = (hue: number, [from, to]: readonly [number, number]) =>
  from < to ? hue >= from && hue < to : hue >= from || hue < to

export function bandTone(
  { pixels, width, height }: Pick<EnginePixels, 'width' | 'height'> & { pixels: ArrayLike<number> },
  size: { width: number; height: number },
  bands: Insets,
): Tone {
  // The insets are in the post's units. For a post of 1080 × 1920 and a picture of 54 × 96, a top
  // inset of 200 becomes 10 rows.
  const [kx, ky] = [width / Math.max(1, size.width), height / Math.max(1, size.height)]
  const counts = new Map<Tone, number>()
  let total = 0
  for (let y = 0; y < height; y++) {
    const isAcross = y < bands.top * ky || y >= height - bands.bottom * ky
    for (let x = 0; x < width; x++) {
      if (!isAcross && x >= bands.left * kx && x < width - bands.right * kx) continue
      // Pixels without a hue count here too, so they lower the share of each colour.
      total++
      const at = (y * width + x) * 4
      const hue = hueOf(pixels[at]! / 255, pixels[at + 1]! / 255, pixels[at + 2]! / 255)
      if (hue === null) continue
      for (const { id, hues } of SAFE_COLORS) if (isIn(hue, hues)) counts.set(id, (counts.get(id) ?? 0) + 1)
    }
  }
  const count = ({ id }: { id: Tone }) => counts.get(id) ?? 0
  if (!total) return 'red'
  // The order of `SAFE_COLORS` is the preference. If all of them reach the limit, the least
  // frequent one wins, and the earlier one on a tie.
  const free = SAFE_COLORS.find((tone) => count(tone) / total < SHARE)
  return (free ?? SAFE_COLORS.reduce((least, tone) => (count(tone) < count(least) ? tone : least))).id
}

/**
 * A failed rendering also gives a tone, so the post is recorded as measured and the loop goes on
 * to the next one.
 */
const toneOf = ({ engine }: EditorController, post: BoardPost): Tone => {
  try {
    const picture = engine.renderNodeThumbnailPixels({ node: post.id, maxSize: SAMPLE })
    return picture ? bandTone(picture, { width: post.size.x, height: post.size.y }, bandsOf(post)) : 'red'
  } catch {
    return 'red'
  }
}

interface Measured {
  /** Of the post's picture. */
  version: number
  tone: Tone
}

/** The tones of the posts that are seen; the map is another one only when some tone is. */
export function useBandTones(ed: EditorController, rows: readonly BoardPost[]): ReadonlyMap<string, Tone> {
  const [tones, setTones] = useState<ReadonlyMap<string, Tone>>(new Map())
  const measured = useRef(new Map<string, Measured>())
  useEffect(() => {
    if (!rows.length) return
    const known = measured.current
    const pictures = layerThumbnailsOf(ed)
    let timer: ReturnType<typeof setTimeout> | undefined
    let cancelIdle = () => {}
    // Restarts the delay and drops the pending measurement, so that no second chain of
    // measurements runs beside the first.
    const later = () => {
      clearTimeout(timer)
      cancelIdle()
      timer = setTimeout(next, DELAY_MS)
    }
    const next = () => {
      if (ed.engine.destroyed) return
      if (ed.handsBusy) return later()
      const { zoom } = ed.engine.getCamera()
      const view = { ...ed.engine.viewCenter(), zoom }
      const row = rows.find(
        (post) => known.get(post.id)?.version !== pictures.version(post.id) && shows(view, post),
      )
      if (!row) return setTones((now) => (isSame(now, known) ? now : tonesIn(known)))
      // one at a time: without a graphics card a picture takes a while
      cancelIdle = whenIdle(() => {
        if (ed.engine.destroyed) return
        // Without the new version, `next` would find this same post again and never finish.
        known.set(row.id, { version: pictures.version(row.id), tone: toneOf(ed, row) })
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
  }, [ed, rows])
  return tones
}

const tonesIn = (known: ReadonlyMap<string, Measured>) =>
  new Map([...known].map(([id, { tone }]) => [id, tone] as const))
const isSame = (now: ReadonlyMap<string, Tone>, known: ReadonlyMap<string, Measured>) =>
  now.size === known.size && [...known].every(([id, { tone }]) => now.get(id) === tone)
