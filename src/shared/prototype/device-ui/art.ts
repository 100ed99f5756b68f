import type { Scale } from '../screens.ts'
import { withoutMaker } from './layout.ts'

/** The devices' pictures: which one belongs to a device, and where it lies so that its opening is the screen. */

export interface Box {
  x: number
  y: number
  w: number
  h: number
}

/** Lengths are pixels of the picture. */
export interface DeviceArt {
  file: string
  w: number
  h: number
  /** The opening for the screen. */
  hole: Box
  radius: number
}
export interface DeviceFrameManifest {
  /** By device, then by colour; a device's first colour is what it has without a choice. */
  frames: Record<string, Record<string, DeviceArt>>
}

export const DEVICE_FRAMES = 'device-frames'

/** `base` is the page's address. */
export function artOf(
  manifest: DeviceFrameManifest | null | undefined,
  presetIdentifier: string | null | undefined,
  base: string,
): (Omit<DeviceArt, 'file'> & { url: string }) | null {
  if (!manifest?.frames || !presetIdentifier) return null
  const { frames } = manifest
  // stored identifiers may begin with the maker, and one device's own name does
  for (const id of [presetIdentifier, withoutMaker(presetIdentifier)]) {
    const device = Object.keys(frames)
      .filter((key) => id === key || id.startsWith(`${key}_`))
      .sort((a, b) => b.length - a.length)[0]
    if (device === undefined) continue
    const models = frames[device]!
    const model = id.slice(device.length + 1)
    const art = Object.hasOwn(models, model) ? models[model] : Object.values(models)[0]
    if (!art) return null
    const { file, ...sizes } = art
    return { ...sizes, url: new URL(`${DEVICE_FRAMES}/${encodeURIComponent(file)}`, base).href }
  }
  return null
}

/** The picture's size and its CSS transform, from its top left corner, that brings its opening onto the screen. */
export function artPlacement({ w, h, hole }: Pick<DeviceArt, 'w' | 'h' | 'hole'>, screen: Box) {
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
/** Of the canvas's shorter side: a device never touches the edge. */
const MARGIN = 0.02

/**
 * What the picture takes of the canvas around the screen: left, top, right, bottom, in the canvas's pixels. `device` is
 * the screen's size as it is held.
 */
export function artRoom(
  { w, h, hole }: Pick<DeviceArt, 'w' | 'h' | 'hole'>,
  device: Side,
  canvas: Side,
  scale: Scale,
): [left: number, top: number, right: number, bottom: number] {
  const turned = hole.w > hole.h !== device.w > device.h
  const unit = (turned ? device.h : device.w) / hole.w
  const upright = [hole.x, hole.y, w - hole.x - hole.w, h - hole.y - hole.h] as const
  const [left, top, right, bottom] = turned ? [upright[1], upright[2], upright[3], upright[0]] : upright
  const margin = Math.round(MARGIN * Math.min(canvas.w, canvas.h))
  const fitting = Math.min(
    (canvas.w - 2 * margin) / (device.w + (left + right) * unit),
    (canvas.h - 2 * margin) / (device.h + (top + bottom) * unit),
  )
  const zoom = scale === 'ACTUAL' ? 1 : scale === 'FILL' ? fitting : Math.min(1, fitting)
  const edge = (length: number) => Math.round((length * unit * Math.max(0, zoom) + margin) * 100) / 100
  return [edge(left), edge(top), edge(right), edge(bottom)]
}
