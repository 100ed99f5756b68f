import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  type ImageArg,
  isImageArg,
  MAX_IMAGE_BYTES,
  toMegabytes,
} from '../../../../shared/agents/attachments.ts'
import { SCALE_MODES } from '../../../../shared/agents/schema/index.ts'
import { isObject } from '../../../../shared/json.ts'
import { detectImageType } from '../../../../shared/media/detect-file-type.ts'
import { createImagePaint, type Paint, paintImageHash } from '../../images/paints.ts'
import { rejectCall, type ToolEnv } from '../calls/tool-env.ts'

/** An image that was added to the file and can now fill a layer. */
export interface PlacedImage {
  hash: string
  width: number
  height: number
  name: string
  scaleMode: string
  paint: Paint
  isOn(node: NodeRecord): boolean
}

/**
 * Key under which the imported image is stored in an agent's description of a layer. It is a symbol, so no property
 * that an agent passes can have the same name.
 */
export const IMAGE_KEY = Symbol('image')
type Spec = Record<string | symbol, unknown>
export const importedImageOf = (spec: object): PlacedImage | undefined =>
  (spec as Spec)[IMAGE_KEY] as PlacedImage | undefined

const MAX_NAME_LENGTH = 120

/** Decodes base64 text, including the URL-safe variant and data URLs. Returns null if it isn't valid. */
function decodeBase64(data: string): Uint8Array<ArrayBuffer> | null {
  const text = data
    .replace(/^\s*data:[^,]*,/i, '')
    .replace(/\s+/g, '')
    .replaceAll('-', '+')
    .replaceAll('_', '/')
  try {
    return Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0))
  } catch {
    return null
  }
}

export async function importImageArg(
  { ed }: Pick<ToolEnv, 'ed'>,
  { path: file, data, name, scaleMode }: ImageArg,
  argPath = 'image',
): Promise<PlacedImage> {
  if (!ed.images.store) rejectCall("Images can't be added to this file.")
  if (typeof data !== 'string')
    return rejectCall(
      `${argPath}: give \`path\` (a file in your working folder) or \`data\` (base64 bytes)${typeof file === 'string' ? " — this path wasn't read by the app" : ''}`,
    )
  // Four characters encode three bytes, so data that is too long can be rejected without decoding it.
  const isTooLong = data.length > (MAX_IMAGE_BYTES * 4) / 3 + 1000 && !/\s/.test(data.slice(0, 1000))
  const bytes = isTooLong
    ? new Uint8Array()
    : (decodeBase64(data) ?? rejectCall(`${argPath}.data: not base64`))
  if (isTooLong || bytes.length > MAX_IMAGE_BYTES)
    rejectCall(`${argPath}: larger than ${toMegabytes(MAX_IMAGE_BYTES)} MB`)
  const type = detectImageType(bytes) ?? rejectCall(`${argPath}: not a PNG, JPEG, WebP or GIF`)
  const asked = typeof scaleMode === 'string' ? scaleMode.toUpperCase() : 'FILL'
  if (!Object.hasOwn(SCALE_MODES, asked))
    rejectCall(`${argPath}.scaleMode: one of ${Object.keys(SCALE_MODES).join(', ')}`)
  const called = (typeof name === 'string' ? name.trim() : '').slice(0, MAX_NAME_LENGTH) || 'Image'
  const { images } = await ed.images.importFiles([
    new File([bytes], `${called}.${type.split('/')[1]}`, { type }),
  ])
  const image = images[0] ?? rejectCall(`${argPath}: the image couldn't be decoded`)
  const { hash, width, height } = image
  const paint = {
    ...createImagePaint(hash, image, called),
    imageScaleMode: SCALE_MODES[asked as keyof typeof SCALE_MODES],
  } as Paint
  const isOn = ({ fillPaints }: NodeRecord) =>
    fillPaints?.some((each) => paintImageHash(each) === hash) === true
  return { hash, width, height, name: called, scaleMode: asked, paint, isOn }
}

/** Adds the missing width or height of a new layer, using the aspect ratio of its image. */
export function completeSizeFromImage(
  spec: Spec,
  { width, height }: { width: number; height: number },
): void {
  // The layer's size depends on its parent, which it fills.
  if (spec.layoutSizingHorizontal === 'FILL' || spec.layoutSizingVertical === 'FILL') return
  const [w, h] = [spec.width, spec.height]
  if (typeof w !== 'number' && typeof h !== 'number') Object.assign(spec, { width, height })
  else if (typeof w !== 'number') spec.width = Math.round(((h as number) * width) / Math.max(1, height))
  else if (typeof h !== 'number') spec.height = Math.round((w * height) / Math.max(1, width))
}

const PARALLEL_IMPORTS = 4
const MAX_DEPTH = 24

/**
 * Imports the images in descriptions of layers, a few at a time. Returns copies of the descriptions that contain the
 * imported images.
 */
export async function importSpecImages(
  env: Pick<ToolEnv, 'ed'>,
  specs: unknown,
  isCreating: boolean,
  argPath: string,
): Promise<unknown> {
  const waiting: (() => Promise<void>)[] = []
  const visit = (list: unknown, at: string, depth: number): unknown => {
    if (!Array.isArray(list) || depth > MAX_DEPTH) return list
    return list.map((spec: unknown, i) => {
      if (!isObject(spec)) return spec
      const copy: Spec = { ...spec }
      const { image, children } = spec
      if (isImageArg(image)) {
        delete copy.image
        waiting.push(async () => {
          const placed = await importImageArg(env, image, `${at}[${i}].image`)
          copy[IMAGE_KEY] = placed
          if (isCreating) completeSizeFromImage(copy, placed)
        })
      }
      if (children !== undefined) copy.children = visit(children, `${at}[${i}].children`, depth + 1)
      return copy
    })
  }
  const copies = visit(specs, argPath, 1)
  const work = async () => {
    for (let next = waiting.shift(); next; next = waiting.shift()) await next()
  }
  await Promise.all(Array.from({ length: PARALLEL_IMPORTS }, work))
  return copies
}
