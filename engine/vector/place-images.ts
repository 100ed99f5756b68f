import { placeUnder } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import type { Hooks } from '../hooks.ts'
import { placeAt } from '../input/pick.ts'

interface PlacedImage {
  hash: string
  width: number
  height: number
  name?: string
  thumbHash?: number[]
}

const bytesOf = (hash: string): Uint8Array =>
  Uint8Array.from(hash.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16))

const isImage = (image: unknown): image is PlacedImage => {
  const { hash, width, height } = (image ?? {}) as Partial<PlacedImage>
  return typeof hash === 'string' && /^[0-9a-f]{40}$/i.test(hash) && Number(width) > 0 && Number(height) > 0
}

/** Pixels between pictures that are placed together. */
const GAP = 20

export function installPlaceImages(hooks: Hooks): void {
  hooks.commands.PLACE_IMAGES = {
    args: '{images: [{hash, width, height, name?, thumbHash?}], x?, y?}',
    label: 'Place images',
    run(it, args) {
      const images = (Array.isArray(args.images) ? args.images : []).filter(isImage)
      if (images.length === 0) it.refuse({ code: 'nothing-to-apply' })
      const whole = images.reduce((sum, i) => sum + i.width + GAP, -GAP)
      const tallest = Math.max(...images.map((i) => i.height))
      const given = typeof args.x === 'number' && typeof args.y === 'number'
      const centre = given
        ? { x: args.x as number, y: args.y as number }
        : (hooks.calls.viewCenter?.(it) ?? it.toPage(0, 0))
      if (!it.page) return it.refuse({ code: 'cannot-hold-layers' })
      return it.write('Place images', (write) => {
        const parent: DocNode = placeAt(it, centre)
        let x = Math.round(given ? centre.x : centre.x - whole / 2)
        const y = Math.round(given ? centre.y : centre.y - tallest / 2)
        const made = images.map((image) => {
          const node = write.create(parent, {
            type: 'ROUNDED_RECTANGLE',
            name: image.name || 'Image',
            size: { x: image.width, y: image.height },
            transform: placeUnder(parent, { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y }),
            strokeWeight: 1,
            strokeAlign: 'INSIDE',
            fillPaints: [
              {
                type: 'IMAGE',
                image: { hash: bytesOf(image.hash) },
                imageScaleMode: 'FILL',
                originalImageWidth: Math.round(image.width),
                originalImageHeight: Math.round(image.height),
                ...(image.thumbHash ? { thumbHash: Uint8Array.from(image.thumbHash) } : {}),
              },
            ],
          })
          x += image.width + GAP
          return node.key
        })
        it.select(made)
        return made
      })
    },
  }
}
