import type { PresentationScale } from '../screens.ts'
import { removeManufacturer } from './layout.ts'

/**
 * Images of devices, drawn around a prototype. Finds a device's image and places it so that its opening surrounds the
 * screen.
 */

export interface Box {
  x: number
  y: number
  w: number
  h: number
}

/** An image of a device. All lengths are in pixels of that image. */
export interface DeviceImage {
  file: string
  w: number
  h: number
  /** The transparent opening through which the prototype's screen is seen. */
  hole: Box
  radius: number
}
export interface DeviceFrameManifest {
  /** The images by device, then by colour. A device's first colour is its default. */
  frames: Record<string, Record<string, DeviceImage>>
}

export const DEVICE_IMAGES_FOLDER = 'device-frames'

/**
 * Returns the image of the device, in the colour that is part of `presetIdentifier`. The image's URL is relative to
 * `pageUrl`, the URL of the current page.
 */
export function findDeviceImage(
  manifest: DeviceFrameManifest | null | undefined,
  presetIdentifier: string | null | undefined,
  pageUrl: string,
): (Omit<DeviceImage, 'file'> & { url: string }) | null {
  if (!manifest?.frames || !presetIdentifier) return null
  const { frames } = manifest
  // Stored identifiers may begin with the manufacturer's name. It is removed on the second try only, because one device
  // is listed with it.
  for (const id of [presetIdentifier, removeManufacturer(presetIdentifier)]) {
    const device = Object.keys(frames)
      .filter((key) => id === key || id.startsWith(`${key}_`))
      .sort((a, b) => b.length - a.length)[0]
    if (device === undefined) continue
    const models = frames[device]!
    const model = id.slice(device.length + 1)
    const art = Object.hasOwn(models, model) ? models[model] : Object.values(models)[0]
    if (!art) return null
    const { file, ...sizes } = art
    return { ...sizes, url: new URL(`${DEVICE_IMAGES_FOLDER}/${encodeURIComponent(file)}`, pageUrl).href }
  }
  return null
}

/**
 * Returns the size and the CSS transform that a device's image needs so that its opening covers the screen. The image
 * is rotated by 90° if the device is held the other way. The transform's origin is the top left corner.
 */
export function fitDeviceImageToScreen({ w, h, hole }: Pick<DeviceImage, 'w' | 'h' | 'hole'>, screen: Box) {
  const turned = hole.w > hole.h !== screen.w > screen.h
  const sx = (turned ? screen.h : screen.w) / hole.w
  const sy = (turned ? screen.w : screen.h) / hole.h
  const at = turned
    ? { x: screen.x - hole.y * sy, y: screen.y + (hole.x + hole.w) * sx }
    : { x: screen.x - hole.x * sx, y: screen.y - hole.y * sy }
  const moved = `translate(${at.x}px, ${at.y}px)`
  return { width: w * sx, height: h * sy, transform: turned ? `${moved} rotate(-90deg)` : moved }
}

type Side = Pick<Box, 'w' | 'h'>
/** Free space on each side of a device, as a fraction of the canvas's shorter side. */
const MARGIN = 0.02

/**
 * Returns the space that the device's image and a margin need on each side of the screen, in pixels of the canvas.
 * `screenSize` is the size of the device's screen in its current orientation.
 */
export function marginsAroundScreen(
  { w, h, hole }: Pick<DeviceImage, 'w' | 'h' | 'hole'>,
  screenSize: Side,
  canvasSize: Side,
  scale: PresentationScale,
): [left: number, top: number, right: number, bottom: number] {
  const turned = hole.w > hole.h !== screenSize.w > screenSize.h
  const unit = (turned ? screenSize.h : screenSize.w) / hole.w
  const upright = [hole.x, hole.y, w - hole.x - hole.w, h - hole.y - hole.h] as const
  const [left, top, right, bottom] = turned ? [upright[1], upright[2], upright[3], upright[0]] : upright
  const margin = Math.round(MARGIN * Math.min(canvasSize.w, canvasSize.h))
  const fitting = Math.min(
    (canvasSize.w - 2 * margin) / (screenSize.w + (left + right) * unit),
    (canvasSize.h - 2 * margin) / (screenSize.h + (top + bottom) * unit),
  )
  const zoom = scale === 'ACTUAL' ? 1 : scale === 'FILL' ? fitting : Math.min(1, fitting)
  const edge = (length: number) => Math.round((length * unit * Math.max(0, zoom) + margin) * 100) / 100
  return [edge(left), edge(top), edge(right), edge(bottom)]
}
