/*
 * Shows the comments panel: a searchable, sortable list of threads with menus for sorting, filters
 * and notifications. The shared comments view is the single source of what is listed:
 * `filterAndSortThreads` turns it and the current page into the rows of a virtual list. Search,
 * menu choices and row clicks call the comments controller and keep no copy of their values here.
 * Showing or hiding the pins goes through an editor command instead.
 */
import { type KeyboardEvent, useCallback, useMemo } from 'react'
import type { CommentThread } from '../../../../shared/comments/records.ts'
import { tp } from '../../../../shared/i18n/index.ts'
import { timeAgo } from '../../../../shared/i18n/times.ts'
import {
  Avatar,
  Banner,
  cx,
  Icon,
  MenuButton,
  type MenuEntry,
  SearchField,
  useNow,
  useT,
  VirtualList,
} from '../../../design/index.ts'
import { COMMANDS_BY_ID, findCommandForKey, runEditorCommand, shortcutOf } from '../../commands/index.ts'
import { useCurrentPage, useEditor, usePages, useUi } from '../../controller/hooks.ts'
import { RightHeader } from '../header/RightHeader.tsx'
import { useCommentsController, useCommentsView } from './hooks.ts'
import { MessageText } from './MessageText.tsx'
import { commentsOf } from './service.ts'
import { displayNameOf } from './ThreadCard.tsx'
import type { CommentFilter, CommentNotifications, CommentSort } from './view.ts'
import { filterAndSortThreads } from './view.ts'
import './comments.css'

/**
 * In px. The virtual list is told this one height for each row, so a change to what `ThreadRow`
 * shows has to keep fitting it.
 */
const ROW_HEIGHT = 96
/**
 * The keys are also the menu ids, and their order is the menu order. Selection tests `id in
 * SORT_LABELS` to tell a sort from a filter, so no key may appear in both this table and
 * `FILTER_LABELS`.
 */
const SORT_LABELS: Record<CommentSort, string> = {
  date: 'Sort by date',
  recent: 'Sort by last action',
  unread: 'Sort by unread',
}
/**
 * Each key is also the name of the flag in the view that decides whether its entry is checked.
 */
const FILTER_LABELS: Record<CommentFilter, string> = {
  showResolved: 'Show resolved comments',
  onlyMine: 'Only your threads',
  onlyPage: 'Only current page',
}
/**
 * These keys share one menu with the ids `hide` and `read`, which are tested first, so a setting
 * must not use either name.
 */
const NOTIFICATION_LABELS: Record<CommentNotifications, string> = {
  everything: 'Everything',
  mentions: 'Just mentions and replies',
  nothing: 'Nothing',
}

/**
 * Depends only on the comments service, so the panel stays available while the pins are hidden.
 * Keeping the check here means the hooks in `ThreadList` run only when the service exists.
 */
export const CommentsPanel = () => (commentsOf(useEditor()) ? <ThreadList /> : null)

function ThreadList() {
  const t = useT()
  const ed = useEditor()
  const comments = useCommentsController()
  const view = useCommentsView()
  const page = useCurrentPage(ed.store)
  const pages = usePages()
  const isHidden = useUi((ui) => ui.commentsHidden === true)
  const { data, search, sort, open, people } = view
  const threads = useMemo(() => filterAndSortThreads(view, page), [view, page])
  // Lets each row look up its page name by id without searching the pages again. An id that isn't
  // found gives an empty name, which the row leaves out.
  const names = useMemo(() => new Map(pages.map(({ guid, name }) => [guid, name])), [pages])
  // Lights up the filter button for anything but the defaults. Showing resolved comments counts
  // although it adds rows, while search text doesn't count.
  const isFiltered = sort !== 'date' || view.showResolved || view.onlyMine || view.onlyPage

  // Sort entries are radio items, as one order applies at a time; the filters are separate check
  // marks that can be combined.
  const sorting: MenuEntry[] = [
    { header: t('Sort') },
    ...Object.entries(SORT_LABELS).map(([id, label]) => ({
      id,
      label: t(label),
      checked: id === sort,
      radio: true,
    })),
    '-',
    ...Object.entries(FILTER_LABELS).map(([id, label]) => ({
      id,
      label: t(label),
      checked: view[id as CommentFilter],
    })),
  ]
  // If the command isn't registered, the entry is still shown, just without a shortcut.
  const toggle = COMMANDS_BY_ID.get('view.comments')
  // "Mark all as read" is disabled when nothing is unread, and also while there is no data, since
  // the test then yields undefined.
  const settings: MenuEntry[] = [
    {
      id: 'hide',
      label: isHidden ? t('Show comments') : t('Hide comments'),
      ...(toggle && { shortcut: shortcutOf(toggle) }),
    },
    '-',
    { header: t('Comment notifications') },
    ...Object.entries(NOTIFICATION_LABELS).map(([id, label]) => ({
      id,
      label: t(label),
      checked: id === view.notifications,
      radio: true,
    })),
    '-',
    { id: 'read', label: t('Mark all as read'), disabled: !data?.threads.some(({ unread }) => unread) },
  ]
  // Memoized so that the list gets the same function until something that a row shows changes.
  // Rows pass their own thread id even when open, whereas a pin passes null to close its thread.
  const row = useCallback(
    (at: number) => {
      const thread = threads[at]
      if (!thread) return null
      return (
        <ThreadRow
          thread={thread}
          place={names.get(thread.anchor.pageId) ?? ''}
          isOpen={thread.id === open}
          people={people}
          onOpen={() => comments.openThread(thread.id, true)}
        />
      )
    },
    [threads, names, open, people, comments],
  )
  // The empty text depends on the trimmed search, so a search of only spaces shows the general
  // invitation and not "No comments match".
  return (
    <div className="comments-panel" role="dialog" data-leaves-focus="" aria-label={t('Comments panel')}>
      <RightHeader />
      <div className="comments-tools">
        <SearchField
          label={t('Search for comments')}
          placeholder={t('Search')}
          value={search}
          onChange={(text) => comments.setSearch(text)}
        />
        <MenuButton
          label={t('Sort/Filter')}
          tooltip
          align="end"
          className={cx(isFiltered && 'is-on')}
          entries={sorting}
          onSelect={(id) =>
            id in SORT_LABELS
              ? comments.setSort(id as CommentSort)
              : comments.toggleFilter(id as CommentFilter)
          }
        >
          <Icon name="24.filter" />
        </MenuButton>
        <MenuButton
          label={t('Settings')}
          tooltip
          align="end"
          entries={settings}
          onSelect={(id) => {
            // Uses the same command as the shortcut shown in the menu. Any id other than the two
            // tested here is taken as a notification setting.
            if (id === 'hide') runEditorCommand(ed, 'view.comments')
            else if (id === 'read') void comments.markAllRead()
            else comments.setNotifications(id as CommentNotifications)
          }}
        >
          <Icon name="24.sliders" />
        </MenuButton>
      </div>
      {data?.error && <Banner tone="warning">{data.error}</Banner>}
      {threads.length === 0 ? (
        <div className="comments-empty">
          <Icon name="24.comment" size={32} />
          <p>
            {search.trim()
              ? t('No comments match')
              : t(
                  'Give feedback, ask a question, or just leave a note of appreciation. Click anywhere in the file to leave a comment.',
                )}
          </p>
        </div>
      ) : (
        <VirtualList
          label={t('Comments')}
          count={threads.length}
          rowHeight={ROW_HEIGHT}
          renderRow={row}
          className="comments-list"
          onKeyDown={handleListKeyDown}
        />
      )}
    </div>
  )
}

/**
 * Moves the focus between threads with the arrow keys. Keys that would change layers on the canvas are ignored while
 * the list has the focus.
 */
function handleListKeyDown(event: KeyboardEvent<HTMLElement>) {
  const { key, target, currentTarget, nativeEvent } = event
  if (!(target instanceof HTMLElement)) return
  const isArrow = key.startsWith('Arrow')
  // Matches a single digit without Ctrl or Cmd: "5" is stopped here, while Ctrl+5 is judged by the
  // command it belongs to.
  const isOpacity = /^\d$/.test(key) && !event.ctrlKey && !event.metaKey
  // Keys with no command, or with one not marked `write`, leave here untouched and keep their
  // normal effect.
  if (!isArrow && !isOpacity && findCommandForKey(nativeEvent)?.agents !== 'write') return
  event.preventDefault()
  event.stopPropagation()
  // Finds only rows that are in the document at this moment, which in a virtual list may be fewer
  // than all threads.
  const rows = [...currentTarget.querySelectorAll<HTMLElement>('.comments-row')]
  const step = key === 'ArrowDown' ? 1 : key === 'ArrowUp' ? -1 : 0
  // Left and Right give a step of 0, so they are swallowed without moving. Past either end the
  // lookup is undefined and the focus stays. If the target isn't a row, its index is -1: Down then
  // focuses row 0 and Up does nothing.
  if (step) rows[rows.indexOf(target) + step]?.focus()
}

interface RowProps {
  thread: CommentThread
  /** The name of the page that the thread is on. */
  place: string
  isOpen: boolean
  people: ReturnType<typeof useCommentsView>['people']
  onOpen: () => void
}

function ThreadRow({ thread, place: pageName, isOpen, people, onOpen }: RowProps) {
  const [first, ...replies] = thread.comments
  // Called before the early return so that the hooks run in each render, which is why `first` may
  // still be undefined here.
  const now = useNow(first?.createdAt)
  if (!first) return null
  // The first comment stands for the thread. If its message is empty, the names of its attachments
  // take its place, such as "plan.pdf, logo.png".
  return (
    <button
      type="button"
      className="comments-row"
      aria-current={isOpen}
      data-unread={thread.unread ? '' : undefined}
      data-resolved={thread.resolvedAt !== null ? '' : undefined}
      onClick={onOpen}
    >
      <span className="comments-row-head">
        <Avatar name={displayNameOf(first.user)} src={first.user.picture} size={24} />
        <small>
          #{thread.number}
          {pageName && ` · ${pageName}`}
        </small>
      </span>
      <span className="comments-row-by">
        <b>{displayNameOf(first.user)}</b> <time>{timeAgo(first.createdAt, now)}</time>
      </span>
      <span className="comments-row-text">
        {first.message ? (
          <MessageText comment={{ ...first, messageMeta: undefined }} people={people} />
        ) : (
          first.attachments?.map(({ name }) => name).join(', ')
        )}
      </span>
      {replies.length > 0 && <small>{tp(replies.length, '{n} reply', '{n} replies')}</small>}
    </button>
  )
}
