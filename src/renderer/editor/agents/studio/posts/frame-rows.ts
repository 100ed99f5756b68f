import type { Box } from '../../../../../shared/geometry/matrix.ts'
import { POST_GAP, ROW_GAP } from '../../../../../shared/social/index.ts'
import type { ManagerEnv } from '../manager-env.ts'
import type { PlannedPost } from './post-request.ts'

/** Finds positions for posts in design files. Agents draw them as frames, in one row for each request. */

type Page = Pick<ManagerEnv, 'read' | 'data'>

/**
 * Returns where the next row of frames starts: below the chat's last row, or else to the right of everything on the
 * page.
 */
export function findNextRowStart(env: Page, pageId: string): { x: number; y: number } {
  const { rows } = env.data()
  if (rows?.pageId === pageId) return { x: rows.x, y: rows.nextY }
  const layers = (env.read(pageId)?.childIds ?? []).flatMap((id) => env.read(id) ?? [])
  if (layers.length === 0) return { x: 0, y: 0 }
  return {
    x: Math.round(Math.max(...layers.map(({ x, width }) => x + width)) + ROW_GAP),
    y: Math.round(Math.min(...layers.map(({ y }) => y))),
  }
}

/**
 * Reserves a row on the page for the frames of a request, and returns their positions, next to each other. The next
 * request gets the row below.
 */
export function reserveRowPositions(
  env: Pick<ManagerEnv, 'read' | 'data' | 'setData' | 'show'>,
  pageId: string,
  posts: readonly Pick<PlannedPost, 'format'>[],
): { x: number; y: number }[] {
  const start = findNextRowStart(env, pageId)
  const tallest = Math.max(...posts.map(({ format }) => format.height))
  env.setData(() => ({ rows: { pageId, x: start.x, nextY: start.y + tallest + ROW_GAP } }))
  let { x } = start
  const places = posts.map(({ format }) => {
    const place = { x, y: start.y }
    x += format.width + POST_GAP
    return place
  })
  const row = { ...start, width: x - POST_GAP - start.x, height: tallest }
  // On an empty page the user isn't looking at anything yet, so show the new row.
  if (env.read(pageId)?.childIds.length === 0) env.show(row)
  return places
}

export interface ExpectedFrame extends Box {
  name: string
}

/**
 * Finds the frame that an agent has drawn for a post. It must be new, and have the expected name, or else the expected
 * position and size.
 */
export function findDrawnFrame(
  env: Pick<ManagerEnv, 'read'>,
  pageId: string,
  { name, x, y, width, height }: ExpectedFrame,
  earlierIds: ReadonlySet<string>,
): string | null {
  const drawn = (env.read(pageId)?.childIds ?? [])
    .filter((id) => !earlierIds.has(id))
    .flatMap((id) => ({ id, ...env.read(id) }))
  const there = drawn.filter((frame) => frame.x === x && frame.y === y)
  const isNamed = (frame: { name?: string }) => frame.name === name
  const isSized = (frame: { width?: number; height?: number }) =>
    frame.width === width && frame.height === height
  return (there.find(isNamed) ?? drawn.find(isNamed) ?? there.find(isSized))?.id ?? null
}

/** Draws an empty frame for an image, if no agent has drawn the post's frame. Returns the frame's id. */
export async function createEmptyFrame(
  { tool }: Pick<ManagerEnv, 'tool'>,
  pageId: string,
  frame: ExpectedFrame,
): Promise<string | undefined> {
  const made = await tool('create_nodes', { parentId: pageId, nodes: [{ type: 'FRAME', ...frame }] })
  return made.isError ? undefined : made.touched?.[0]
}
