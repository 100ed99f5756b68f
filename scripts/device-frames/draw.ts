import type { DeviceFrameManifest, DeviceImage } from '../../src/shared/prototype/device-ui/device-images.ts'
import { FRAMED_DEVICES, type FramedDevice } from './devices.ts'

/**
 * Draws the images of devices from simple shapes. An image is shown over the prototype, so it is transparent where the
 * screen is, except for parts that cover the screen, such as a camera.
 */

/** A filled path, relative to the top left corner of the screen. Areas that are enclosed by two outlines stay empty. */
export interface Shape {
  path: string
  fill: string
}
interface Drawing {
  shapes: Shape[]
  /** How far the image extends beyond the screen: left, top, right, bottom. */
  around: readonly [number, number, number, number]
}

const BLACK = '#0a0a0b'

function roundedRectanglePath(x: number, y: number, w: number, h: number, radius: number): string {
  const r = Math.min(radius, w / 2, h / 2)
  const corner = (dx: number, dy: number) => `a${r} ${r} 0 0 1 ${dx} ${dy}`
  const [across, down] = [w - 2 * r, h - 2 * r]
  return `M${x + r} ${y}h${across}${corner(r, r)}v${down}${corner(-r, r)}h${-across}${corner(-r, -r)}v${-down}${corner(r, -r)}z`
}

/** Makes a colour darker, or lighter if `amount` is negative. */
function darken(color: string, amount: number): string {
  const mix = (channel: number) => Math.round(channel + ((amount < 0 ? 255 : 0) - channel) * Math.abs(amount))
  const channels = [1, 3, 5].map((at) => mix(Number.parseInt(color.slice(at, at + 2), 16)))
  return `#${channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`
}

/** Returns an outline around the screen at a certain distance. Its corners are parallel to those of the screen. */
const outlineAt = ({ screen: [w, h], radius }: FramedDevice, out: number) =>
  roundedRectanglePath(-out, -out, w + 2 * out, h + 2 * out, radius + out)

/**
 * Returns the shapes of the case: its coloured edge with a darker line on both sides, and the black border around the
 * screen.
 */
function deviceBodyShapes(device: FramedDevice, color: string): Shape[] {
  const { bezel, edge } = device
  const ring = (outer: number, inner: number, fill: string): Shape => ({
    path: outlineAt(device, outer) + outlineAt(device, inner),
    fill,
  })
  return [
    ring(bezel + edge, bezel, color),
    ring(bezel + edge, bezel + edge - 1, darken(color, 0.25)),
    ring(bezel + 1.5, bezel, darken(color, 0.4)),
    ring(bezel, 0, BLACK),
  ]
}

const DRAW: Readonly<
  Record<FramedDevice['body'], (device: FramedDevice, color: string, strap: string) => Drawing>
> = {
  phone(device, color) {
    const [w, h] = device.screen
    const out = device.bezel + device.edge
    const button = (x: number, y: number, length: number): Shape => ({
      path: roundedRectanglePath(x, y * h, 6, length * h, 1.5),
      fill: darken(color, 0.3),
    })
    const [left, right] = [-out - 3, w + out - 3]
    const island: Shape = { path: roundedRectanglePath((w - 125) / 2, 12, 125, 37, 18.5), fill: BLACK }
    const buttons = [
      button(left, 0.17, 0.04),
      button(left, 0.24, 0.075),
      button(left, 0.335, 0.075),
      button(right, 0.26, 0.12),
    ]
    return {
      shapes: [...buttons, ...deviceBodyShapes(device, color), island],
      around: [out + 3, out, out + 3, out],
    }
  },
  tablet(device, color) {
    const out = device.bezel + device.edge
    const camera: Shape = {
      path: roundedRectanglePath(device.screen[0] / 2 - 4, -device.bezel / 2 - 4, 8, 8, 4),
      fill: '#23262e',
    }
    return { shapes: [...deviceBodyShapes(device, color), camera], around: [out, out, out, out] }
  },
  laptop(device, color) {
    const [w, h] = device.screen
    const out = device.bezel + device.edge
    const over = Math.round(w * 0.075)
    const [base, scoop] = [Math.round(w * 0.016), Math.round(w * 0.14)]
    const camera: Shape = { path: roundedRectanglePath(w / 2 - 92, -8, 184, 40, 9), fill: BLACK }
    const foot: Shape[] = [
      {
        path: roundedRectanglePath(-over, h + out - 1, w + 2 * over, base, base * 0.7),
        fill: darken(color, 0.12),
      },
      { path: `M${-over} ${h + out - 1}h${w + 2 * over}v${base * 0.45}h${-w - 2 * over}z`, fill: color },
      {
        path: roundedRectanglePath((w - scoop) / 2, h + out - 5, scoop, base * 0.3 + 4, 5),
        fill: darken(color, 0.25),
      },
    ]
    return {
      shapes: [...foot, ...deviceBodyShapes(device, color), camera],
      around: [over, out, over, out - 1 + base],
    }
  },
  watch(device, color, strap) {
    const [w, h] = device.screen
    const out = device.bezel + device.edge
    const length = 96
    // let the strap end under the middle of the black border, so that it isn't visible in the transparent area of the
    // screen
    const [r, inset, reach] = [device.radius, 14, device.bezel]
    const corner = r - Math.sqrt((r + reach) ** 2 - (r - inset) ** 2)
    const strapAt = (top: boolean): Shape => {
      const y = (value: number) => (top ? value : h - value)
      const arc = `A${r + reach} ${r + reach} 0 0 ${top ? 1 : 0}`
      return {
        path: `M${inset} ${y(-out - length)}V${y(corner)}${arc} ${r} ${y(-reach)}H${w - r}${arc} ${w - inset} ${y(corner)}V${y(-out - length)}z`,
        fill: strap,
      }
    }
    const shapes = [
      strapAt(true),
      strapAt(false),
      { path: roundedRectanglePath(w + out - 4, h * 0.2, 12, 46, 5), fill: darken(color, 0.2) },
      { path: roundedRectanglePath(w + out - 4, h * 0.55, 7, 62, 3), fill: darken(color, 0.3) },
      ...deviceBodyShapes(device, color),
    ]
    return { shapes, around: [out, out + length, out + 8, out + length] }
  },
}

export interface DevicePicture extends DeviceImage {
  device: string
  model: string
  shapes: Shape[]
}

export const drawDeviceImages = (): DevicePicture[] =>
  FRAMED_DEVICES.flatMap((device) =>
    Object.entries(device.colors).map(([name, [color, strap = color]]) => {
      const { shapes, around } = DRAW[device.body](device, color, strap)
      const [left, top, right, bottom] = around
      const [w, h] = device.screen
      return {
        device: device.key,
        model: name.toUpperCase().replaceAll('-', '_'),
        file: `${device.file.replace('C', name)}.svg`,
        w: left + w + right,
        h: top + h + bottom,
        hole: { x: left, y: top, w, h },
        radius: device.radius,
        shapes,
      }
    }),
  )

export function toSvg({ w, h, hole, shapes }: DevicePicture): string {
  const paths = shapes.map(({ path, fill }) => `<path fill="${fill}" d="${path}"/>`)
  const box = `${-hole.x} ${-hole.y} ${w} ${h}`
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${w}" height="${h}" viewBox="${box}" fill-rule="evenodd">${paths.join('')}</svg>\n`
}

export function createManifest(pictures: readonly DevicePicture[]): DeviceFrameManifest {
  const frames: DeviceFrameManifest['frames'] = {}
  for (const { device, model, shapes: _, ...art } of pictures) (frames[device] ??= {})[model] = art
  return { frames }
}
