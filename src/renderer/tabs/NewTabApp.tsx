/*
 * Shows the page of a new tab: a button that creates a design file, a menu for where to put it,
 * and the recent files. `NewTabApp` finds the files backend, loads recents and folders together,
 * and loads them again when the page becomes visible. Until the first load settles, `listed` is
 * null and a spinner shows. The arrow keys work on the DOM rows that `RecentFileRow` marks with
 * `data-recent`, so their handler shares no React state.
 */
import { useEffect, useState } from 'react'
import { intlLocale } from '../../shared/i18n/index.ts'
import { timeAgo } from '../../shared/i18n/times.ts'
import type { FolderRecord, ListedFile } from '../../shared/store/index.ts'
import {
  Button,
  Icon,
  prefersReducedMotion,
  ScrollArea,
  Select,
  type SelectOption,
  Spinner,
  TooltipManager,
  tooltipProps,
  useApplyTheme,
  useT,
} from '../design/index.ts'
import { type FilesBackend, getFilesBackend } from '../files/backend.ts'
import { bridgeFor } from '../files/desktop.ts'
import { createDesignFileOnce, openFile } from '../files/open-file.ts'
import './NewTab.css'

const NEW_TAB_RECENTS = 30
/** Menu value for creating a file in the drafts instead of a folder. */
export const DRAFTS = 'drafts'

/**
 * Follows the rules of the interface language: in Turkish, 'i' becomes 'İ'. Empty text stays
 * empty.
 */
const capitalise = (text: string) => text.charAt(0).toLocaleUpperCase(intlLocale()) + text.slice(1)

interface RecentsAndFolders {
  recents: ListedFile[]
  folders: FolderRecord[]
}

/**
 * Fails as a whole if either request fails, so the caller gets both lists or neither.
 */
async function loadRecentsAndFolders({ workspace }: FilesBackend): Promise<RecentsAndFolders> {
  const [recents, folders] = await Promise.all([
    workspace.listFiles({ in: 'recents' }),
    workspace.listFolders(),
  ])
  // Trashed folders are left out so that the menu can't offer one as the place for a new file.
  return {
    recents: recents.slice(0, NEW_TAB_RECENTS),
    folders: folders.filter((folder) => !folder.trashedAt),
  }
}

/** Moves the focus through the list of recent files with the arrow keys. */
function moveFocusByArrowKeys(event: KeyboardEvent) {
  // the menu of folders uses the same keys, and has already handled this event
  if (event.defaultPrevented || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return
  // Read afresh at each key press, in document order, so a reloaded list needs no extra
  // bookkeeping.
  const rows = [...document.querySelectorAll<HTMLElement>('[data-recent]')]
  // Comes before `preventDefault`, so that without rows the arrow keys still scroll the page.
  if (rows.length === 0) return
  event.preventDefault()
  const at = rows.indexOf(document.activeElement as HTMLElement)
  // If no row has the focus, either key goes to the first one. Otherwise the index moves by one
  // and is clamped below: with 30 rows, ArrowDown at index 29 gives 30, which becomes 29 again.
  const next = at === -1 ? 0 : at + (event.key === 'ArrowDown' ? 1 : -1)
  const row = rows[Math.max(0, Math.min(next, rows.length - 1))]!
  // Without `preventScroll` the browser would jump to the row at once, leaving nothing for the
  // smooth scrolling below.
  row.focus({ preventScroll: true })
  row.scrollIntoView({ block: 'nearest', behavior: prefersReducedMotion() ? 'auto' : 'smooth' })
}

export function NewTabApp() {
  useApplyTheme()
  const t = useT()
  const [backend, setBackend] = useState<FilesBackend | null>(null)
  // Null means still loading. After a failed first load this holds empty lists, so the page says
  // that there are no recents instead of showing the spinner for good.
  const [listed, setListed] = useState<RecentsAndFolders | null>(null)
  const [place, setPlace] = useState(DRAFTS)

  useEffect(() => {
    let gone = false
    const show = (next: RecentsAndFolders) => {
      if (!gone) setListed(next)
    }
    // A local variable, because this effect runs once and its closure would keep seeing the
    // initial null of `backend`.
    let own: FilesBackend | null = null
    const again = () => {
      // if loading fails, the page keeps its current list
      if (own && document.visibilityState === 'visible') loadRecentsAndFolders(own).then(show, () => {})
    }
    getFilesBackend()
      .then((found) => {
        // Set before the lists load, so that if the first load fails, returning to the tab tries
        // again.
        own = found
        if (!gone) setBackend(found)
        return loadRecentsAndFolders(found)
      })
      .then(show, () => show({ recents: [], folders: [] }))
    document.addEventListener('visibilitychange', again)
    return () => {
      // Requests under way can't be cancelled, so this flag makes their late results be ignored.
      gone = true
      document.removeEventListener('visibilitychange', again)
    }
  }, [])

  useEffect(() => {
    // listen on the window, because no element has the focus in a newly opened tab
    addEventListener('keydown', moveFocusByArrowKeys)
    return () => removeEventListener('keydown', moveFocusByArrowKeys)
  }, [])

  const recents = listed?.recents ?? []
  const folders = listed?.folders ?? []
  const places: SelectOption[] = [
    { value: DRAFTS, label: t('Drafts') },
    ...(folders.length > 0 ? (['-'] as const) : []),
    ...folders.map(({ id, name }) => ({ value: id, label: name })),
  ]

  // Does nothing until the backend is found. The drafts are passed on as a null folder.
  function create() {
    if (!backend) return
    const { workspace } = backend
    void createDesignFileOnce(place === DRAFTS ? null : place, workspace, { workspace })
  }

  return (
    <ScrollArea role="main" className="new-tab">
      <div className="new-tab-page">
        <section className="new-tab-make">
          <fieldset aria-label={t('New file')}>
            <button type="button" className="new-tab-design" onClick={create}>
              <Icon name="16.design" size={24} />
              {t('Design')}
            </button>
          </fieldset>
          <span className="new-tab-place">
            {t('Create new file in')}
            <Select
              label={t('Create new file in')}
              variant="ghost"
              width="hug"
              value={place}
              options={places}
              onChange={setPlace}
            />
          </span>
        </section>
        <h1>{listed && recents.length === 0 ? t('No recents') : t('Recents')}</h1>
        {listed ? (
          <ul className="new-tab-recents">
            {recents.map((file) => (
              <RecentFileRow
                key={file.fileKey}
                file={file}
                image={backend?.thumbnailUrl(file) ?? null}
                onOpen={() =>
                  void openFile(file.fileKey, { title: file.name }, { workspace: backend?.workspace })
                }
              />
            ))}
          </ul>
        ) : (
          <Spinner size={16} />
        )}
        {recents.length > 0 && (
          <Button variant="ghost" onClick={() => bridgeFor.home()?.tabs.activate({ tabId: 'home' })}>
            {t('Browse more recent files')}
          </Button>
        )}
      </div>
      <TooltipManager />
    </ScrollArea>
  )
}

interface RecentRowProps {
  file: ListedFile
  image: string | null
  onOpen: () => void
}

/**
 * A list item isn't a button, so `tabIndex` makes it focusable, and Enter has to be handled by
 * hand.
 */
function RecentFileRow({ file, image, onOpen }: RecentRowProps) {
  const time = capitalise(timeAgo(file.lastViewedAt ?? file.updatedAt))
  return (
    <li
      className="new-tab-recent"
      data-recent={file.fileKey}
      tabIndex={0}
      onClick={onOpen}
      onKeyDown={(event) => {
        if (event.key === 'Enter') onOpen()
      }}
      {...tooltipProps(file.name)}
    >
      <span className="new-tab-thumb">
        {image && <img src={image} alt="" draggable={false} />}
        <Icon name="16.design" className="new-tab-badge" />
      </span>
      <span className="new-tab-name">{file.name}</span>
      <time>{time}</time>
    </li>
  )
}
