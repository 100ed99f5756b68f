/*
 * Runs the real drawing code once and shares its pictures between both tests. The first test
 * compares them with the presets and models that users can choose, and looks each one up through
 * the manifest.
 */
import { expect, test } from 'vitest'
import { findDeviceImage } from '../../src/shared/prototype/device-ui/device-images.ts'
import { DEVICE_MODELS, DEVICE_PRESETS } from '../../src/shared/prototype/devices.ts'
import { createManifest, drawDeviceImages, toSvg } from './draw.ts'

const pictures = drawDeviceImages()

test('draws images only for devices and colours that users can choose, with openings of the right size', () => {
  const manifest = createManifest(pictures)
  const presets = new Map(
    DEVICE_PRESETS.flatMap(({ items }) => items.map(([id, , w, h]) => [id, { w, h }] as const)),
  )
  for (const { device, model, file, hole, w, h } of pictures) {
    // The second argument names the file in a failure message.
    expect({ w: hole.w, h: hole.h }, file).toEqual(presets.get(device))
    // The smallest of the four margins must be positive, so the case surrounds the screen on every
    // side.
    expect(Math.min(hole.x, hole.y, w - hole.x - hole.w, h - hole.y - hole.h), file).toBeGreaterThan(0)
    const models = DEVICE_MODELS[device]
    if (models) expect(models.map(([id]) => id)).toContain(model)
    expect(findDeviceImage(manifest, `${device}_${model}`, 'http://localhost/')?.url).toBe(
      `http://localhost/device-frames/${file}`,
    )
  }
  expect(new Set(pictures.map(({ file }) => file)).size).toBe(34)
})

test('draws relative to the top left corner of the screen', () => {
  const phone = pictures.find(({ device }) => device === 'IPHONE_16')!
  // The phone's screen starts 17 from the left and 14 from the top, so the box starts at -17 -14.
  expect(toSvg(phone)).toContain(`viewBox="${-phone.hole.x} ${-phone.hole.y} ${phone.w} ${phone.h}"`)
})
