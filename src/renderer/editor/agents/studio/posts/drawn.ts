import type { Box } from '../../../../../shared/geometry/matrix.ts'
import { POST_GAP, ROW_GAP } from '../../../../../shared/social/index.ts'
import type { ManagerEnv } from '../env.ts'
import type { PlannedPost } from './brief.ts'

/** Posts in design files: workers draw them as frames in rows, one for each request. */

type Page = Pick<ManagerEnv, 'read' | 'data'>

/** Beside everything on the page; a chat's next row is below its last one. */
export function rowStart(env: Page, pageId: string): { x: number; y: number } {
  const { rows } = env.data()
  if (rows?.pageId === pageId) return { x: rows.x, y: rows.nextY }
  const layers = (env.read(pageId)?.childIds ?? []).flatMap((id) => env.read(id) ?? [])
  if (layers.length === 0) return { x: 0, y: 0 }
  return {
    x: Math.round(Math.max(...layers.map(({ x, width }) => x + width)) + ROW_GAP),
    y: Math.round(Math.min(...layers.map(({ y }) => y))),
  }
}

/** A request's frames side by side. The next request's go below the tallest of them. */
export function rowPlaces(
  env: Pick<ManagerEnv, 'read' | 'data' | 'setData' | 'show'>,
  pageId: string,
  posts: readonly Pick<PlannedPost, 'format'>[],
): { x: number; y: number }[] {
  const start = rowStart(env, pageId)
  const tallest = Math.max(...posts.map(({ format }) => format.height))
  env.setData(() => ({ rows: { pageId, x: start.x, nextY: start.y + tallest + ROW_GAP } }))
  let { x } = start
  const places = posts.map(({ format }) => {
    const place = { x, y: start.y }
    x += format.width + POST_GAP
    return place
  })
  const row = { ...start, width: x - POST_GAP - start.x, height: tallest }
  // on an empty page nobody is looking at anything yet
  if (env.read(pageId)?.childIds.length === 0) env.show(row)
  return places
}

export interface FrameWanted extends Box {
  name: string
}

/** The frame that a worker drew: it wasn't there before, and lies where it was to lie or at least has the name. */
export function findFrame(
  env: Pick<ManagerEnv, 'read'>,
  pageId: string,
  { name, x, y, width, height }: FrameWanted,
  before: ReadonlySet<string>,
): string | null {
  const drawn = (env.read(pageId)?.childIds ?? [])
    .filter((id) => !before.has(id))
    .flatMap((id) => ({ id, ...env.read(id) }))
  const there = drawn.filter((frame) => frame.x === x && frame.y === y)
  const isNamed = (frame: { name?: string }) => frame.name === name
  const isSized = (frame: { width?: number; height?: number }) =>
    frame.width === width && frame.height === height
  return (there.find(isNamed) ?? drawn.find(isNamed) ?? there.find(isSized))?.id ?? null
}

/** For a picture whose frame nobody has drawn. */
export async function drawFrame(
  { tool }: Pick<ManagerEnv, 'tool'>,
  pageId: string,
  frame: FrameWanted,
): Promise<string | undefined> {
  const made = await tool('create_nodes', { parentId: pageId, nodes: [{ type: 'FRAME', ...frame }] })
  return made.isError ? undefined : made.touched?.[0]
}
