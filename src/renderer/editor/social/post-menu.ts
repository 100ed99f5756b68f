import { t } from '../../../shared/i18n/index.ts'
import { type Campaign, formatsOfPlatform, PLATFORM_NAMES, PLATFORMS } from '../../../shared/social/index.ts'
import { type MenuEntry, showToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { modeOf } from '../controller/modes.ts'
import { isExportAllowed } from '../controller/permissions.ts'
import { selectOnTheirPage } from '../controller/select.ts'
import { componentForSlot } from '../registry.ts'
import { canWritePosts, selectedPosts, socialOf } from './board.ts'
import { newSocialId, newStepRunner, readCampaigns, writeCampaigns } from './post-data.ts'
import { changePostFormat, updatePostData } from './posts.ts'

declare module '../controller/ui-state.ts' {
  interface EditorUiState {
    /** Ids of the posts whose export dialog is open. */
    socialExport?: readonly string[] | null
    /** Id of the post for which the dialog "Save as template" is open. */
    socialSaveTemplate?: string | null
    /** Text that the agents' panel puts into the field for the next message. */
    socialDraft?: string | null
  }
}

const RESIZE = 'resize:'
const DUPLICATE = 'duplicate:'
const MOVE = 'campaign:'
const NEW_CAMPAIGN = 'new-campaign'
/**
 * Prefix of the ids of post entries in the canvas's context menu. It distinguishes them from the menu's other entries.
 */
export const POST_MENU_PREFIX = 'post-menu:'

export const canExport = (ed: EditorController): boolean => !ed.engine.destroyed && isExportAllowed(ed)
export const openExportDialog = (ed: EditorController, ids: readonly string[]): void =>
  ed.ui.set({ socialExport: ids })

/** Returns menu entries for all formats, grouped by platform. */
export const formatMenuItems = (idPrefix: string): MenuEntry[] =>
  PLATFORMS.map((platform) => ({
    id: `platform:${idPrefix}${platform}`,
    label: PLATFORM_NAMES[platform],
    minWidth: 232,
    items: formatsOfPlatform(platform).map(({ id, name, width, height }) => ({
      id: `${idPrefix}${id}`,
      label: t(name),
      hint: `${width} × ${height}`,
    })),
  }))

export const hasAgentsPanel = (): boolean => componentForSlot('tab.agents') !== undefined

/** Starts a message in the agents' panel. The user completes and sends it. */
export const startAgentMessage = (ed: EditorController, text: string): void =>
  ed.ui.set({ railTab: 'agents', socialDraft: text })

/** Selects posts, and starts a message about them in the agents' panel. */
export function startAgentMessageAboutPosts(
  ed: EditorController,
  ids: readonly string[] = selectedPosts(ed),
): void {
  const posts = socialOf(ed)
    .get()
    .posts.filter(({ id }) => ids.includes(id))
  if (posts.length)
    selectOnTheirPage(
      ed,
      posts.map(({ id }) => id),
    )
  const [first] = posts
  const about =
    posts.length > 1
      ? t('About these {n} posts: ', { n: posts.length })
      : t('About {name}: ', { name: first?.name ?? '' })
  startAgentMessage(ed, first ? about : '')
}

function postMenuEntries(
  ed: EditorController,
  ids: readonly string[],
  campaigns: readonly Pick<Campaign, 'id' | 'name'>[],
): MenuEntry[] {
  const disabled = !canWritePosts(ed)
  return [
    { id: 'resize', label: t('Resize to'), disabled, items: formatMenuItems(RESIZE) },
    { id: 'duplicate', label: t('Duplicate for'), disabled, items: formatMenuItems(DUPLICATE) },
    {
      id: 'move',
      label: t('Move to campaign'),
      disabled,
      items: [
        ...campaigns.map(({ id, name }) => ({
          id: `${MOVE}${id}`,
          label: name || t('Untitled campaign'),
        })),
        { id: MOVE, label: t('No campaign') },
        '-',
        { id: NEW_CAMPAIGN, label: t('New campaign') },
      ],
    },
    '-',
    ...(hasAgentsPanel() ? [{ id: 'ask', label: t('Ask agent…') }] : []),
    { id: 'template', label: t('Save as template…'), disabled: disabled || ids.length !== 1 },
    ...(canExport(ed) ? [{ id: 'export', label: t('Export…'), disabled: !ids.length }] : []),
    '-',
    { id: 'delete', label: t('Delete'), disabled: disabled || !ids.length },
  ]
}

/** Moves posts into a new campaign, and returns the campaign's id. */
export function moveToNewCampaign(ed: EditorController, postIds: readonly string[], pageId: string): string {
  const writer = newStepRunner(ed)
  const campaign: Campaign = {
    id: newSocialId(),
    name: t('New campaign'),
    brandId: socialOf(ed).get().brandId,
    created: Date.now(),
  }
  writer('Move to campaign', () => {
    writeCampaigns(ed, pageId, [...readCampaigns(ed, pageId), campaign])
    updatePostData(ed, writer, postIds, { campaignId: campaign.id })
  })
  return campaign.id
}

/** Runs the chosen menu entry. Returns the id of a new campaign if it has created one, otherwise null. */
export function runPostMenuEntry(
  ed: EditorController,
  entryId: string,
  postIds: readonly string[],
  pageId: string,
): string | null {
  const writer = newStepRunner(ed)
  try {
    if (entryId.startsWith(RESIZE)) changePostFormat(ed, writer, postIds, entryId.slice(RESIZE.length))
    else if (entryId.startsWith(DUPLICATE)) {
      const copies = changePostFormat(ed, writer, postIds, entryId.slice(DUPLICATE.length), {
        duplicate: true,
      })
      if (copies.length) selectOnTheirPage(ed, copies, true)
    } else if (entryId === NEW_CAMPAIGN) return moveToNewCampaign(ed, postIds, pageId)
    else if (entryId.startsWith(MOVE))
      updatePostData(ed, writer, postIds, { campaignId: entryId.slice(MOVE.length) || null })
    else if (entryId === 'ask') startAgentMessageAboutPosts(ed, postIds)
    else if (entryId === 'template') ed.ui.set({ socialSaveTemplate: postIds[0] ?? null })
    else if (entryId === 'export') openExportDialog(ed, postIds)
    else if (entryId === 'delete') {
      ed.engine.setSelection(postIds)
      ed.engine.command('DELETE')
    }
  } catch (error) {
    showToast({ kind: 'error', message: t((error as Error).message) })
  }
  return null
}

/** Returns the entries for posts in the canvas's context menu. There are none if anything else is selected, too. */
export function postEntriesForCanvasMenu(ed: EditorController): MenuEntry[] {
  if (modeOf(ed) !== 'social') return []
  const ids = selectedPosts(ed)
  if (!ids.length || ids.length < ed.selection.length) return []
  const own = (entries: readonly MenuEntry[]): MenuEntry[] =>
    entries.map((entry) =>
      typeof entry === 'object' && 'id' in entry
        ? { ...entry, id: `${POST_MENU_PREFIX}${entry.id}`, ...(entry.items && { items: own(entry.items) }) }
        : entry,
    )
  return [...own(postMenuEntries(ed, ids, socialOf(ed).get().campaigns)), '-']
}
