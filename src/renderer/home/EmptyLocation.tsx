/*
 * Chooses the message that takes the place of the list when FileBrowserScreen has no items to
 * show. EmptyLocationMessage first checks for a folder that is gone, then a load error, then a
 * filter that hides everything, and only then picks a text by the kind of location. The first
 * match wins, so the later texts can assume a loaded location that is really empty. Buttons act
 * through the shared file browser model or the caller's retry callback.
 */
import { useAccount } from '../account/use-account.ts'
import { EmptyState, useT } from '../design/index.ts'
import { useFileBrowser } from './browser.ts'
import { runCommand } from './commands.ts'
import type { HomeLocation } from './locations.ts'

interface FailedProps {
  title?: string
  /** The reason for the failure, as far as it is known. */
  body: string
  onRetry: () => void
}

/** Shown instead of a list that couldn't be loaded. */
export function LoadErrorMessage({ title, body, onRetry }: FailedProps) {
  const t = useT()
  return (
    <EmptyState
      size="page"
      icon="24.file"
      title={title ?? t('Couldn’t load files')}
      body={body}
      action={{ label: t('Try again'), onClick: onRetry }}
    />
  )
}

/** Shown when the filter hides all items of a location. */
export function NoFilterMatches({ onShowAll }: { onShowAll: () => void }) {
  const t = useT()
  return (
    <EmptyState
      size="page"
      icon="24.filter"
      title={t('Nothing of this kind here')}
      action={{ label: t('Show everything'), onClick: onShowAll }}
    />
  )
}

interface EmptyProps {
  location: HomeLocation
  /** Whether the folder is in Trash or was deleted. Its files can't be loaded then. */
  isGone: boolean
  error: string | null
  /** Whether the location does contain items, but the filter hides them all. */
  filtered: boolean
  onRetry: () => void
}

/** Explains why a location shows no items, and offers a button that helps, such as "New design file". */
export function EmptyLocationMessage({ location, isGone, error, filtered: isFiltered, onRetry }: EmptyProps) {
  // All hooks run before the early returns below, because React needs the same hooks in the same
  // order on each render.
  const t = useT()
  const browser = useFileBrowser()
  const signedIn = Boolean(useAccount().state?.user)
  // `label` is the untranslated text and is passed to `t` here, so callers must not translate it
  // first. The command gets empty target lists, since there is no item on the page that it could
  // act on.
  const commandButton = (label: string, id: string) => ({
    label: t(label),
    onClick: () => void runCommand(browser, id, { files: [], folders: [] }),
  })
  const newFile = commandButton('New design file', 'new-file')

  // Must come before the error check: a folder that is gone can't be loaded, so a "Try again"
  // button wouldn't help.
  if (isGone)
    return (
      <EmptyState
        size="page"
        icon="24.folder"
        title={t('This folder is in trash or was deleted')}
        action={{ label: t('Go to All folders'), onClick: () => browser.goToLocation({ kind: 'folders' }) }}
      />
    )
  if (error) return <LoadErrorMessage body={error} onRetry={onRetry} />
  // With the filter at "all", the caller lists the unfiltered items again, so this message gives
  // way to the list.
  if (isFiltered) return <NoFilterMatches onShowAll={() => browser.set({ filter: 'all' })} />
  switch (location.kind) {
    case 'recents':
      return (
        <EmptyState
          size="page"
          icon="24.recent"
          title={t('No recent files')}
          body={t('Files you open will show up here.')}
          action={newFile}
        />
      )
    case 'drafts':
      return (
        <EmptyState
          size="page"
          icon="24.file"
          title={t('No files in drafts')}
          body={
            signedIn
              ? t('Design files you create show up here.')
              : t('Design files you create show up here until you move them into a folder.')
          }
          action={newFile}
        />
      )
    case 'folders':
      return (
        <EmptyState
          size="page"
          icon="24.folder"
          title={t('No folders yet')}
          body={t('Use folders to keep related files together.')}
          action={commandButton('New folder', 'new-folder')}
        />
      )
    case 'folder':
      return (
        <EmptyState
          size="page"
          icon="24.folder"
          title={t('This folder is empty')}
          body={t('Create a design file here, or drag files in.')}
          action={newFile}
        />
      )
    case 'starred':
      return (
        <EmptyState
          size="page"
          icon="24.star.outline"
          title={t('Nothing starred yet')}
          body={t('Star files and folders to find them quickly.')}
        />
      )
    case 'trash':
      return (
        <EmptyState
          size="page"
          icon="24.trash.outline"
          title={t('Trash is empty')}
          body={t('Files and folders you delete show up here. Restore them or delete them forever.')}
        />
      )
    // The text is trimmed only for display, so a search for "  logo " is quoted as “logo”.
    case 'search':
      return (
        <EmptyState
          size="page"
          icon="24.search"
          title={t('No results')}
          body={t('Nothing matches “{text}”.', { text: location.text.trim() })}
        />
      )
    // FileBrowserScreen renders the "shared" and "brands" locations with their own components, so
    // they need no text here.
    default:
      return null
  }
}
