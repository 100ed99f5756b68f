/*
 * Checks which icon and type name a layer row gets, when a plain shape replaces the icon, how
 * thumbnails are queued, cached and redrawn, and which text a running rename shows. The thumbnail
 * test passes in its own renderer and scheduler, so it needs no engine and decides itself when a
 * turn runs.
 */
import { expect, test } from 'vitest'
import type { EnginePixels } from '../../../../engine/index.ts'
import { editorLayerIcon, type LayerRowDetails, layerIconShape, layerTypeName } from './layer-icons.ts'
import { LayerThumbnails } from './layer-thumbnails.ts'
import { animatedTextAt } from './rename-animation.ts'

const set: LayerRowDetails = { type: 'FRAME', stateGroup: true }

test.each<[LayerRowDetails, string, string, LayerRowDetails?]>([
  [{ type: 'FRAME', mask: true }, '16.mask', 'Mask'],
  [{ type: 'FRAME', group: true }, '16.group', 'Group'],
  [{ type: 'FRAME', stackMode: 'HORIZONTAL', stackWrap: 'WRAP' }, '16.autolayout.wrap', 'Auto layout'],
  [{ type: 'FRAME', stackMode: 'GRID' }, '16.autolayout.grid', 'Auto layout'],
  [{ type: 'FRAME', stackMode: 'NONE' }, '16.frame', 'Frame'],
  [{ type: 'FRAME', slot: true, stackMode: 'VERTICAL' }, '16.slot', 'Slot'],
  [{ type: 'SYMBOL' }, '16.variant', 'Variant', set],
  [{ type: 'SYMBOL' }, '16.component', 'Component', { type: 'FRAME' }],
  [{ type: 'BOOLEAN_OPERATION', booleanOperation: 'XOR' }, '16.boolean.exclude', 'Exclude'],
  [{ type: 'ROUNDED_RECTANGLE', media: 'IMAGE' }, '16.image', 'Image'],
  [{ type: 'STICKY', media: 'VIDEO' }, '16.rectangle', 'Video'],
])('%o is shown as %s, %s', (look, icon, kind, parent) => {
  expect([editorLayerIcon(look, parent), layerTypeName(look, parent)]).toEqual([icon, kind])
})

test('draws only plain shapes instead of an icon', () => {
  expect(layerIconShape({ type: 'ELLIPSE', aspect: 2 })).toEqual({ kind: 'ellipse', aspect: 2 })
  expect(layerIconShape({ type: 'RECTANGLE', aspect: 2, media: 'IMAGE' })).toBeUndefined()
  expect(layerIconShape({ type: 'RECTANGLE', aspect: 2, mask: true })).toBeUndefined()
})

test('draws thumbnails of visible rows only, a few at a time, and again after changes inside a layer', () => {
  const due: (() => void)[] = []
  const drawn: string[] = []
  const thumbs = new LayerThumbnails({
    render: (id) => {
      drawn.push(id)
      // A throwing renderer must not stop the turn: the failure is cached as null, so the layer
      // isn't tried again until its version changes.
      if (id === 'broken') throw new Error('no picture')
      return { width: id === 'empty' ? 0 : 1, height: 1 } as EnginePixels
    },
    schedule: (run) => due.push(run),
    limit: 3,
    perFrame: 2,
  })
  // A turn that leaves layers in the queue schedules another one, so this runs until nothing is
  // due.
  const idle = () => {
    while (due.length > 0) due.shift()!()
  }
  const watch = (...ids: string[]) => ids.map((id) => thumbs.subscribe(id, () => {}))
  const [gone] = watch('gone', 'frame', 'child', 'empty', 'broken')
  // Unsubscribing before the first turn takes the layer out of the queue, so both places in that
  // turn go to `frame` and `child`.
  gone!()
  due.shift()!()
  expect(drawn).toEqual(['frame', 'child'])
  idle()
  expect(drawn).toEqual(['frame', 'child', 'empty', 'broken'])
  // Four layers were drawn with a limit of 3, so `frame`, the least recently used, was dropped.
  expect([thumbs.size, thumbs.get('empty'), thumbs.get('broken')]).toEqual([3, null, null])
  idle()

  drawn.length = 0
  thumbs.invalidate(['child'], (id) => (id === 'child' ? 'frame' : null))
  // The old picture is still returned here, because the redraw waits for the next turn.
  expect(thumbs.get('child')?.width).toBe(1)
  idle()
  expect(drawn.sort()).toEqual(['child', 'frame'])
})

test('writes a new name over the old one, character by character', () => {
  expect(animatedTextAt('Frame 1', 'Header', 0)).toBe('Frame 1')
  // The longer name has 7 characters, so the animation takes 7 * 18 = 126 ms. After 63 ms, 3 of
  // the 6 new letters are written: `Hea` + `me 1`.
  expect(animatedTextAt('Frame 1', 'Header', 63)).toBe('Heame 1')
  expect(animatedTextAt('Frame 1', 'Header', 500)).toBeNull()
})
