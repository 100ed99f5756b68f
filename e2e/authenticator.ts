/** Replaces the authenticator app on a user's phone: reads the QR code and generates login codes. */
import { createHmac } from 'node:crypto'
import jsQR from 'jsqr'
import type { Frame } from 'playwright-core'

/**
 * Returns the code that an authenticator app shows for a secret key. The code changes every 30 seconds.
 * `intervalsFromNow` selects a later code, or an earlier one if it is negative.
 */
export function generateTotpCode(secret: string, intervalsFromNow = 0): string {
  const bits = [...secret].map((c) =>
    'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'.indexOf(c).toString(2).padStart(5, '0'),
  )
  const key = Buffer.from(
    bits
      .join('')
      .match(/.{8}/g)!
      .map((byte) => Number.parseInt(byte, 2)),
  )
  const counter = Buffer.alloc(8)
  counter.writeBigUInt64BE(BigInt(Math.floor(Date.now() / 30_000) + intervalsFromNow))
  const hash = createHmac('sha1', key).update(counter).digest()
  const number = hash.readUInt32BE(hash[19]! & 15) & 0x7fffffff
  return String(number % 1_000_000).padStart(6, '0')
}

/** Reads the QR code for two-factor authentication on the page, as a phone's camera would. */
export async function readQrCode(page: Frame): Promise<string> {
  const { data, side } = await page.locator('[data-two-factor-qr]').evaluate(async (code) => {
    const picture = code.cloneNode(true) as SVGElement
    const side = 400
    for (const name of ['width', 'height']) picture.setAttribute(name, String(side))
    const image = new Image()
    image.src = `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(picture))}`
    await image.decode()
    const canvas = document.createElement('canvas')
    canvas.width = canvas.height = side
    const context = canvas.getContext('2d')!
    context.fillStyle = getComputedStyle(code).backgroundColor
    context.fillRect(0, 0, side, side)
    context.drawImage(image, 0, 0)
    return { data: [...context.getImageData(0, 0, side, side).data], side }
  })
  return jsQR(new Uint8ClampedArray(data), side, side)?.data ?? ''
}
