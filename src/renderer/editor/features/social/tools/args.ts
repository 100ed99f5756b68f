import type { Brand } from '../../../../../shared/brands/records.ts'
import {
  type BrandFormat,
  type Campaign,
  type PostData,
  resolveFormat,
  type SocialFormat,
} from '../../../../../shared/social/index.ts'
import { brandsRepository } from '../../../../brands/brands-repository.ts'
import { rejectCall, requireNamedLayerIds, type ToolEnv } from '../../../agents/calls/tool-env.ts'
import { readCampaigns, readPost } from '../../../social/post-data.ts'
import { slotsOf } from '../../../social/templates/slots.ts'

/**
 * Functions that read the arguments of the agents' tools for posts. They refuse wrong arguments with an explanation.
 */

export type Args = Readonly<Record<string, unknown>>

/** Returns a text argument without surrounding spaces, or an empty text if the argument isn't a text. */
export const nameArg = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
export const textsArg = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((each): each is string => typeof each === 'string') : []

const countText = (ids: readonly string[], one: string, many: string) =>
  `${ids.join(', ')} ${ids.length === 1 ? one : many}`
export const notPostsText = (ids: readonly string[]): string => countText(ids, "isn't a post", "aren't posts")

export const layerIdsArg = (env: ToolEnv, args: Args, tool: string): string[] => [
  ...new Set(requireNamedLayerIds(env, args, tool, 'get_board or get_metadata')),
]

export function postsArg(env: ToolEnv, args: Args, toolName: string): { id: string; data: PostData }[] {
  const layers = layerIdsArg(env, args, toolName).map((id) => ({ id, data: readPost(env.ed, id) }))
  const others = layers.filter(({ data }) => !data).map(({ id }) => id)
  if (others.length > 0)
    rejectCall(
      `${toolName}: ${notPostsText(others)} (get_board lists the posts; set_post {formatId} makes a frame one).`,
    )
  return layers.flatMap(({ id, data }) => (data ? [{ id, data }] : []))
}

/** Returns the format with the given id, which belongs to a platform or to a brand. */
export async function formatArg(value: unknown, toolName: string): Promise<SocialFormat | BrandFormat> {
  const id = nameArg(value)
  if (!id) rejectCall(`${toolName}: formatId (list_formats lists them).`)
  const found = resolveFormat(id, id.startsWith('brand:') ? await brandsRepository().list() : null)
  return found ?? rejectCall(`${toolName}: no format ${id} (list_formats lists them).`)
}

export async function brandArg(value: unknown, toolName: string): Promise<Brand | null> {
  const id = nameArg(value)
  if (!id) return null
  return (await brandsRepository().get(id)) ?? rejectCall(`${toolName}: no brand ${id} in the library.`)
}

export const campaignArg = (env: ToolEnv, page: string, id: string, why: string): Campaign =>
  readCampaigns(env.ed, page).find((each) => each.id === id) ?? rejectCall(why)

/** Describes a post's slots for agents. A slot is a layer that is meant to be filled with a text or an image. */
export const describeSlots = ({ ed }: Pick<ToolEnv, 'ed'>, postId: string) =>
  slotsOf(ed, postId).map(({ nodeId, data: { role, property, locked, maxChars }, characters: text }) => ({
    nodeId,
    role,
    property,
    locked,
    maxChars,
    text,
  }))
