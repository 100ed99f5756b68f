/*
 * Puts an imported image on the canvas, either as the fill of an existing layer or as a new
 * rectangle. The image is imported first, and both paths then use the same record for the paint or
 * the size and report the same hash and dimensions. Filling goes through one engine write that is
 * checked afterwards, while a new rectangle is handed to createNodes.
 */
import { OK } from '../../../../../engine/index.ts'
import { isImageArg } from '../../../../shared/agents/attachments.ts'
import { createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { rejectCall, requireLayer, type ToolEnv } from '../calls/tool-env.ts'
import { fitImageInBox } from '../placeholders/position.ts'
import { createNodes } from './create-nodes.ts'
import { completeSizeFromImage, IMAGE_KEY, importImageArg } from './import-images.ts'

type Args = Readonly<Record<string, unknown>>
interface Box {
  x: number
  y: number
  width: number
  height: number
}

/**
 * Sides that aren't finite numbers are left out rather than set to undefined: x 10 with width
 * "200" gives only x 10.
 */
const SIDES = ['x', 'y', 'width', 'height'] as const
const readBoxArgs = (args: Args): Partial<Box> =>
  Object.fromEntries(SIDES.flatMap((side) => (Number.isFinite(args[side]) ? [[side, args[side]]] : [])))

/**
 * Runs the tool `place_image`. If a placeholder is waiting for this image on the canvas, `placeholderBox` is its
 * position and size within its parent.
 */
export async function placeImageTool(env: ToolEnv, args: Args, placeholderBox?: Box): Promise<ToolResult> {
  const image = await importImageArg(env, isImageArg(args) ? args : {}, 'place_image')
  const { hash, width, height, name } = image
  const told = { imageHash: hash, imageSize: { width, height } }
  // A null id counts as no id. With an id, the position, size and parent arguments are not used.
  if (args.nodeId !== undefined && args.nodeId !== null) {
    const { guid } = requireLayer(env, args.nodeId, [])
    return env.write('Place image', () => {
      const { engine } = env.ed
      const status = engine.setProps([guid], { fillPaints: [image.paint] })
      if (status !== OK) rejectCall(`The engine refused the image fill (status ${status}).`)
      // Reads the layer back, because an OK status alone doesn't show that this image is now on
      // it.
      const now = engine.readNode(guid)
      if (!now || !image.isOn(now)) rejectCall(`${guid} took no image fill.`)
      const summary = 'place_image: the layer is filled with the image.'
      return { ...createTextResult({ summary, nodeId: guid, ...told }), touched: [guid] }
    }, [guid])
  }
  const asked = readBoxArgs(args)
  const spec: Record<string | symbol, unknown> = { type: 'RECTANGLE', name, [IMAGE_KEY]: image }
  if (placeholderBox) Object.assign(spec, fitImageInBox(placeholderBox, image, asked))
  else {
    // The requested sides must be in the spec before the size is completed from the image.
    Object.assign(spec, asked)
    completeSizeFromImage(spec, image)
  }
  const made = createNodes(env, { parentId: args.parentId, nodes: [spec] })
  // The spec list has one entry, so the first touched id is taken as the new rectangle.
  const [nodeId] = made.touched ?? []
  if (made.isError || !nodeId) return made
  const head = { type: 'text' as const, text: JSON.stringify({ nodeId, ...told }) }
  return { ...made, content: [head, ...made.content] }
}
