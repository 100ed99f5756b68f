/*
 * Lays out pictures as one left-to-right row of rectangles, each filled with its image. Entries
 * with a malformed hash or no area are dropped first. The total width and greatest height of the
 * rest then place the row, centred on the view or starting at a given point. Inside a single
 * write, a running x carries the position from one rectangle to the next, and the new layers end
 * up selected.
 */
import {
  type ArgumentValues,
  list,
  members,
  number,
  optional,
  text,
} from '../../src/shared/calls/arguments.ts'
import { defineCommand } from '../commands/command.ts'
import { transformInParent } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { Hooks } from '../hooks.ts'
import { parentForNewLayer } from '../input/pick-layers.ts'

const IMAGE = {
  hash: text('of a picture that the file has'),
  width: number('px'),
  height: number('px'),
  name: optional(text()),
  thumbHash: optional(list(number())),
}

/**
 * Each pair of hex digits becomes one byte, so the 40 digits that `isValidImage` demands give 20
 * bytes.
 */
const hashToBytes = (hash: string): Uint8Array =>
  Uint8Array.from(hash.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16))

const isValidImage = ({ hash, width, height }: ArgumentValues<typeof IMAGE>) =>
  /^[0-9a-f]{40}$/i.test(hash) && width > 0 && height > 0

/** Horizontal space in pixels between images that are placed together. */
const GAP = 20

export function installPlaceImagesCommand(hooks: Hooks): void {
  hooks.commands.PLACE_IMAGES = defineCommand(
    'Place images',
    { images: list(members(IMAGE)), x: optional(number()), y: optional(number()) },
    (it, { images: given, x: left, y: top }) => {
      const images = given.filter(isValidImage)
      if (images.length === 0) it.refuse({ code: 'nothing-to-apply' })
      // Starting at -GAP cancels the gap counted after the last image: widths 100 and 50 give -20
      // + 120 + 70 = 170.
      const whole = images.reduce((sum, i) => sum + i.width + GAP, -GAP)
      const tallest = Math.max(...images.map((i) => i.height))
      // A lone x or y is ignored, because only both together fix a point.
      const at = left !== undefined && top !== undefined ? { x: left, y: top } : null
      const centre = at ?? hooks.calls.viewCenter?.(it) ?? it.toPage(0, 0)
      if (!it.page) return it.refuse({ code: 'cannot-hold-layers' })
      return it.write('Place images', (write) => {
        const parent: DocNode = parentForNewLayer(it, centre)
        // A given point is the row's top left corner. Otherwise the row is centred: a width of 170
        // around x 300 starts at 215.
        let x = Math.round(at ? centre.x : centre.x - whole / 2)
        const y = Math.round(at ? centre.y : centre.y - tallest / 2)
        const made = images.map((image) => {
          const node = write.create(parent, {
            type: 'ROUNDED_RECTANGLE',
            name: image.name || 'Image',
            size: { x: image.width, y: image.height },
            transform: transformInParent(parent, { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y }),
            strokeWeight: 1,
            strokeAlign: 'INSIDE',
            fillPaints: [
              {
                type: 'IMAGE',
                image: { hash: hashToBytes(image.hash) },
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
  )
}
