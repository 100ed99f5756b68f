/*
 * Shows the board's posts as a table with one row per post and one column per kind of text, in a
 * panel whose upper edge can be dragged. Cell values come from the post's template slots or from
 * its post data, and edits are written back through pasteCellsIntoPosts, whether one cell was
 * typed or many were pasted. The order of the ids is shared by the list and the paste code, so
 * pasted rows land in the posts that the user sees below the starting cell. Enter and paste are
 * caught at the cell before the text field handles them.
 */
import { type ClipboardEvent, type KeyboardEvent, useCallback, useState } from 'react'
import {
  type CellColumn,
  COLUMN_LABEL,
  isTextRole,
  PASTABLE_COLUMNS,
  type PostData,
  parsePastedCells,
  unquotePastedCell,
} from '../../../../shared/social/index.ts'
import { errorText } from '../../../brands/brands-repository.ts'
import { Button, IconButton, showToast, TextArea, useT, VirtualList } from '../../../design/index.ts'
import { useDocumentVersion, useEditor, useUi } from '../../controller/hooks.ts'
import { selectOnTheirPage } from '../../controller/select.ts'
import { trackHeldPointer } from '../../input/track-pointer.ts'
import { type BoardPost, postsInOrder, useSocialBoard } from '../../social/board.ts'
import { pasteCellsIntoPosts } from '../../social/many-posts.ts'
import { newStepRunner } from '../../social/post-data.ts'
import { slotsOf } from '../../social/templates/slots.ts'
import { PostThumbnail } from '../social/alone/PostList.tsx'
import { ImportCsvDialog } from './ImportCsvDialog.tsx'
import { pasteSpreadsheetCells } from './paste.ts'
import './table.css'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Whether the table of posts is open. */
    socialTable?: boolean
    /**
     * The height in px. It is unset until the user drags the upper edge, and USUAL applies until
     * then.
     */
    socialTableHeight?: number
  }
}

const ROW_HEIGHT = 40
/**
 * Heights of the table in px: the lower limit while dragging, and the default.
 */
const [LOWEST, USUAL] = [160, 320]

export function PostsTable() {
  return useUi((ui) => ui.socialTable === true) ? <PostsTableContent /> : null
}

function PostsTableContent() {
  const t = useT()
  const ed = useEditor()
  const board = useSocialBoard()
  const height = useUi((ui) => ui.socialTableHeight ?? USUAL)
  const viewOnly = useUi((ui) => ui.viewOnly === true)
  const [importing, setImporting] = useState(false)
  const posts = new Map(board.posts.map((post) => [post.id, post]))
  const ids = postsInOrder(board)
  // The order as text, so that the callback below depends on the ids themselves and not on the
  // identity of the array. An equal order leaves renderRow unchanged.
  const order = ids.join()
  // The posts and ids used here belong to the render that created the callback. They are derived
  // from the board, so board and order stand in for them in the dependencies.
  const renderRow = useCallback(
    (index: number) => {
      const post = posts.get(ids[index]!)
      return post ? <PostRow key={post.id} post={post} ids={ids} disabled={viewOnly} /> : null
    },
    [board, order, viewOnly],
  )
  return (
    <section className="posts-table" aria-label={t('Posts')} style={{ height }}>
      <i
        className="posts-table-edge"
        onPointerDown={(event) => {
          // The position of the table's lower edge, fixed for the whole drag. With a height of 320
          // and a press at y = 500 it is 820, so moving up to 450 gives a height of 370.
          const from = event.clientY + height
          // Leaves 120 px of the surrounding view free: a view of 900 px allows 780. The lower
          // limit is applied last, so it wins if the view is very small.
          const highest = (event.currentTarget.closest('[data-canvas-view]')?.clientHeight ?? 800) - 120
          trackHeldPointer(({ clientY }) =>
            ed.ui.set({ socialTableHeight: Math.max(LOWEST, Math.min(highest, from - clientY)) }),
          )
        }}
      />
      <header>
        <h2>{t('Posts')}</h2>
        <Button disabled={viewOnly} onClick={() => setImporting(true)}>
          {t('Import CSV…')}
        </Button>
        <IconButton
          icon="24.close.small"
          label={t('Close')}
          onClick={() => {
            ed.ui.set({ socialTable: false })
            ed.focusCanvas()
          }}
        />
      </header>
      <div className="posts-table-body">
        <div className="posts-row" data-head="">
          <span>{t('Post')}</span>
          {PASTABLE_COLUMNS.map((column) => (
            <span key={column}>{t(COLUMN_LABEL[column])}</span>
          ))}
        </div>
        {ids.length ? (
          <VirtualList count={ids.length} rowHeight={ROW_HEIGHT} renderRow={renderRow} label={t('Posts')} />
        ) : (
          <p>{t('No designs yet.')}</p>
        )}
      </div>
      {importing && <ImportCsvDialog onClose={() => setImporting(false)} />}
    </section>
  )
}

/**
 * The columns whose text comes from the post's data. Columns with a text role take theirs from a
 * slot of the design instead. Hashtags get their "#" here: "a" and "b" become "#a #b".
 */
const CELL_TEXTS: Partial<Record<CellColumn, (data: PostData) => string>> = {
  caption: (data) => data.caption,
  hashtags: (data) => data.hashtags.map((tag) => `#${tag}`).join(' '),
  alt: (data) => data.altText,
}

function PostRow({
  post,
  ids: orderedPostIds,
  disabled,
}: {
  post: BoardPost
  ids: readonly string[]
  disabled: boolean
}) {
  const t = useT()
  const ed = useEditor()
  // The slots are read from the editor and not from the props, so the row must also render again
  // when the document changes.
  useDocumentVersion()
  const slots = slotsOf(ed, post.id)
  // Writes one cell in the same way as a paste of many. The returned list of locked roles isn't
  // needed, because the cells of locked slots are disabled.
  const commit = (column: CellColumn, value: string) => {
    try {
      pasteCellsIntoPosts(ed, newStepRunner(ed), [{ id: post.id, column, value }])
    } catch (error) {
      showToast({ kind: 'error', message: errorText(error) })
    }
  }
  return (
    <div className="posts-row">
      <button type="button" onClick={() => selectOnTheirPage(ed, [post.id], true)}>
        <span className="posts-thumb">
          <PostThumbnail post={post.id} />
        </span>
        {post.name}
      </button>
      {PASTABLE_COLUMNS.map((column) => {
        const own = isTextRole(column) ? slots.find(({ data }) => data.role === column) : undefined
        // A text column can be edited only if the design has a slot with that role and the slot
        // isn't locked. The other columns depend on the view-only state alone.
        const isOff = disabled || (isTextRole(column) && (!own || own.data.locked))
        return (
          <PostCell
            key={column}
            label={t(COLUMN_LABEL[column])}
            value={own?.characters ?? CELL_TEXTS[column]?.(post.data) ?? ''}
            disabled={isOff}
            onCommit={(value) => commit(column, value)}
            onGrid={(text) => pasteSpreadsheetCells(ed, orderedPostIds, post.id, column, text)}
          />
        )
      })}
    </div>
  )
}

/**
 * Moves the focus to the cell below when the user presses Enter, as in a spreadsheet. In the last row the focus stays,
 * because without a focused field the next key presses would apply to the posts on the canvas. The text is committed in
 * both cases.
 */
function focusCellBelowOnEnter(event: KeyboardEvent<HTMLElement>) {
  const { target, key, shiftKey, ctrlKey, metaKey, nativeEvent } = event
  // Shift+Enter is left alone so that it can insert a line break, and while composing, Enter
  // confirms the input method's text.
  if (key !== 'Enter' || shiftKey || ctrlKey || metaKey || nativeEvent.isComposing) return
  if (!(target instanceof HTMLTextAreaElement)) return
  event.preventDefault()
  event.stopPropagation()
  const cells = [...target.closest('.posts-table')!.querySelectorAll('textarea')]
  // The cells of a column share their label. Disabled ones are skipped, so if the second of three
  // rows is locked, Enter moves from the first to the third.
  const column = cells.filter((cell) => cell.ariaLabel === target.ariaLabel && !cell.disabled)
  const next = column[column.indexOf(target) + 1] ?? target
  if (next !== target) next.setSelectionRange(next.value.length, next.value.length)
  // Leaving the field is what commits its text. This is needed even if the focus stays here,
  // because focusing a field that already has the focus does nothing.
  target.blur()
  next.focus()
}

interface CellProps {
  label: string
  value: string
  disabled: boolean
  onCommit: (value: string) => void
  /** Called when the user pastes several cells from a spreadsheet. */
  onGrid: (text: string) => void
}

/**
 * Handles three kinds of paste: a single cell from a spreadsheet is inserted at the caret, several
 * cells go to onPasteGrid, and other text is left to the browser.
 */
function PostCell({ label, value, disabled, onCommit, onGrid: onPasteGrid }: CellProps) {
  const onPaste = (event: ClipboardEvent) => {
    const text = event.clipboardData.getData('text/plain')
    const cell = unquotePastedCell(text, event.clipboardData.getData('text/html'))
    if (disabled || (cell === null && !parsePastedCells(text))) return
    event.preventDefault()
    event.stopPropagation()
    if (cell !== null) {
      // insert the text like typed text, so that the text around the caret stays and the user can undo the change in
      // the field
      document.execCommand('insertText', false, cell)
      return
    }
    // leave the field first, so that Undo applies to all pasted cells; in a field, it only affects the field's own text
    if (event.target instanceof HTMLElement) event.target.blur()
    onPasteGrid(text)
  }
  // The capture handlers run before those of the text field, so the field doesn't see the events
  // that they stop.
  return (
    <label
      className="posts-cell"
      onPasteCapture={onPaste}
      onKeyDownCapture={focusCellBelowOnEnter}
      onClick={(event) => event.stopPropagation()}
    >
      {/* users can insert a line break with Shift+Enter */}
      <TextArea
        label={label}
        value={value}
        disabled={disabled}
        minRows={1}
        maxRows={1}
        onCommit={(next) => next !== value && onCommit(next)}
      />
    </label>
  )
}
