/*
 * Exports posts for an agent and hands the files to `env.saveFiles`. The posts come from a
 * campaign or from named layers, and a campaign id takes precedence. The limits on the number and
 * size of files can be checked only after the export, but nothing is saved until they're met.
 * Single posts may fail without ending the call, as long as at least one file was made.
 */
import { MAX_TOOL_FILE_BYTES, MAX_TOOL_FILES, toMegabytes } from '../../../../../shared/agents/attachments.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { missingContentMessage } from '../../../../../shared/export/loss-messages.ts'
import { AUTO_PRESET, findExportPreset, SOCIAL_EXPORT_PRESETS } from '../../../../../shared/social/index.ts'
import { agentPageOf, rejectCall, type ToolEnv } from '../../../agents/calls/tool-env.ts'
import { isExportAllowed } from '../../../controller/permissions.ts'
import { canWritePosts, readBoard } from '../../../social/board.ts'
import { exportPosts, markPostsExported } from '../../../social/export/export-posts.ts'
import { type Args, nameArg, postsArg } from './args.ts'

/**
 * "spring/a.png" becomes "a.png". A name without a slash stays whole, because -1 + 1 is 0.
 */
const fileNameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/**
 * Searches only the agent's page. A campaign without posts is refused here, so the returned list
 * is never empty.
 */
function postIdsOfCampaign(env: ToolEnv, campaignId: string): string[] {
  const { groups } = readBoard(env.ed, agentPageOf(env))
  const group =
    groups.find(({ campaign }) => campaign?.id === campaignId) ??
    rejectCall(`export_posts: no campaign ${campaignId} on this page (get_board lists them).`)
  if (group.posts.length === 0)
    rejectCall(`export_posts: the campaign ${group.campaign?.name || campaignId} has no posts.`)
  return group.posts.map((post) => post.id)
}

export async function exportPostsTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const { ed } = env
  const campaign = nameArg(args.campaignId)
  const ids = campaign
    ? postIdsOfCampaign(env, campaign)
    : postsArg(env, args, 'export_posts').map(({ id }) => id)
  const preset = nameArg(args.preset) || AUTO_PRESET
  if (preset !== AUTO_PRESET && !findExportPreset(preset))
    rejectCall(
      `export_posts: preset is "auto" or one of ${SOCIAL_EXPORT_PRESETS.map(({ id }) => id).join(', ')}.`,
    )
  if (!isExportAllowed(ed)) rejectCall("export_posts: this file's owner doesn't let you export from it.")
  // `zip` is passed on only if it's a boolean; otherwise `exportPosts` uses its own default.
  const { files, posts, exported, lacking } = await exportPosts(ed, ids, {
    preset,
    ...(typeof args.zip === 'boolean' && { zip: args.zip }),
  })
  const failed = posts.filter(({ error }) => error !== undefined)
  // Only an export without a single file ends the call, and the message then gives the reason for
  // each failed post.
  if (files.length === 0) {
    const why = failed.map(({ name, error }) => `${name}: ${error}`).join('; ')
    rejectCall(`export_posts: nothing exported — ${why || 'no posts'}`)
  }
  if (files.length > MAX_TOOL_FILES)
    rejectCall(
      `export_posts: ${files.length} files — at most ${MAX_TOOL_FILES} come back one by one; leave zip on.`,
    )
  // Each file is measured by itself, not the sum of them, and a file of exactly the limit passes.
  const heavy = files.find(({ bytes }) => bytes.length > MAX_TOOL_FILE_BYTES)
  if (heavy)
    rejectCall(
      `export_posts: ${heavy.name} is larger than ${toMegabytes(MAX_TOOL_FILE_BYTES)} MB — export fewer posts at once, or a lower preset.`,
    )
  // Saving is impossible where the environment offers no function for it, and the call then ends
  // before any post is marked.
  const save = env.saveFiles ?? rejectCall("export_posts: files can't be saved from here.")
  const lying = await save(files.map(({ name, bytes }) => ({ name: fileNameOf(name), data: bytes })))
  // Mark the posts as exported only after their files were saved. The document can't be changed while the user is
  // dragging something, so wait for the end of the drag. Otherwise this step would fail, and the export would have to
  // be repeated.
  if (exported.length > 0 && canWritePosts(ed) && (await ed.whenFree()))
    markPostsExported(ed, (label, change) => env.write(label, change, exported), exported)
  // Conditions that don't apply leave false or an empty value in the list, which the filter
  // removes. The note is added only if something remains.
  const notes = [
    failed.length > 0 &&
      `${failed.length} post${failed.length === 1 ? '' : 's'} failed; the others are in the files.`,
    lacking && missingContentMessage(lacking),
  ].filter(Boolean)
  const told = createTextResult({
    files: files.map(({ name, bytes }) => ({ file: fileNameOf(name), bytes: bytes.length })),
    posts: posts.map(({ post, name, preset: used, file, bytes, warnings, error }) => ({
      nodeId: post,
      name,
      preset: used,
      ...(file !== null && { file, bytes }),
      ...(warnings.length > 0 && { warnings }),
      ...(error !== undefined && { error }),
    })),
    ...(notes.length > 0 && { note: notes.join(' ') }),
  })
  // The reply from saving follows the report as additional content.
  return { content: [...told.content, ...createTextResult(lying).content], touched: exported }
}
