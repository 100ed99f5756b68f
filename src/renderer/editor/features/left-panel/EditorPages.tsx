/*
 * Lists the file's pages and lets the user open, add, rename, reorder and resize them. The pages
 * come from the engine, and `usePageListEntries` adds whether each one is drawn as a divider.
 * Which page is being renamed and the height chosen by the user live in the editor's UI state,
 * while the open menu, the drop position and the drag flag belong to the component. A press on a
 * row may become a drag, so the handlers for pressing, dragging and selecting work together
 * through `dragged`.
 */
import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { E_UNSUPPORTED, type PageRow as Page } from '../../../../../engine/index.ts'
import { t } from '../../../../shared/i18n/index.ts'
import {
  ContextMenu,
  IconButton,
  PageRow,
  PanelSection,
  ResizeHandle,
  ScrollArea,
  showToast,
  size,
  useT,
} from '../../../design/index.ts'
import { COMMANDS_BY_ID, runEditorCommand, shortcutOf } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useCurrentPage, useEditor, usePages, useUi } from '../../controller/hooks.ts'
import { dividerName, dividerTitle, isDividerPage } from '../../controller/page-names.ts'
import { createPageMenu, runPageMenuItem } from '../../menus/index.ts'
import { EditorOnlyControls } from '../../panel/EditorOnlyControls.tsx'
import { type PageDrop, startPageDrag } from './page-drag.ts'

/**
 * Adds a field to the shared UI state type by declaration merging, so `ed.ui` accepts
 * `pagesHeight` without the controller knowing about this list.
 */
declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Height of the list of pages, in px, if the user has changed it. Otherwise, it depends on the number of pages. */
    pagesHeight?: number | null
  }
}

/**
 * Also the distance between rows that dragging assumes and the smallest height to which the list
 * can be resized.
 */
const PAGE_ROW_HEIGHT = size.control
/**
 * Height in px of a divider without a title. One with a title is as high as a page's row.
 */
const DIVIDER_HEIGHT = 8
/** Maximum height of the list if the user hasn't changed it, as a fraction of the window's height. */
const MAX_DEFAULT_HEIGHT = 0.25
/** Maximum height to which the user can resize the list, as a fraction of the window's height. */
const MAX_HEIGHT = 0.7
/** Space below the last page, in px. */
const SPACE_AT_END = 8

/** Adds a page, opens it and lets the user type its name. */
function createPageAndStartRenaming(ed: EditorController): void {
  // The result of the command isn't used to identify the new page, so remember the existing ids
  // and look for one that wasn't there before.
  const before = new Set(ed.engine.pages().map(({ guid }) => guid))
  if (ed.engine.command('CREATE_PAGE') === E_UNSUPPORTED) {
    showToast({ message: t("Adding pages needs the engine's page commands") })
    return
  }
  const made = ed.engine.pages().find(({ guid }) => !before.has(guid))
  // The name is typed in this list, so bring up the file tab and close the search in the same
  // update that starts renaming. If no page was added, nothing changes.
  if (made) ed.ui.set({ railTab: 'file', find: null, renaming: { kind: 'page', id: made.guid } })
}

interface PageListEntry {
  page: Page
  divider: boolean
  title: string
}

/**
 * The subscription's result is a string such as 'false,true,false', which React compares by value.
 * Changes to layers therefore cause a new render only when some page becomes a divider or stops
 * being one.
 */
function usePageListEntries(ed: EditorController): PageListEntry[] {
  const pages = usePages()
  // Only an empty page can be shown as a divider, so check again when layers are added or removed.
  useSyncExternalStore(
    (listener) => ed.store.subscribe('structure', listener),
    () => pages.map((page) => isDividerPage(ed, page)).join(),
  )
  return pages.map((page) => ({
    page,
    divider: isDividerPage(ed, page),
    title: dividerTitle(page.name) ?? '',
  }))
}

function useWindowHeight(): number {
  return useSyncExternalStore(
    (listener) => {
      window.addEventListener('resize', listener)
      return () => window.removeEventListener('resize', listener)
    },
    () => window.innerHeight,
  )
}

export function EditorPages() {
  const t = useT()
  const ed = useEditor()
  const shown = usePageListEntries(ed)
  const current = useCurrentPage(ed.store)
  const renaming = useUi((ui) => (ui.renaming?.kind === 'page' ? ui.renaming.id : null))
  // Null means that the user hasn't chosen a height, so the automatic one applies.
  const chosen = useUi((ui) => ui.pagesHeight ?? null)
  const windowHeight = useWindowHeight()
  const [open, setOpen] = useState(true)
  const [drop, setDrop] = useState<PageDrop | null>(null)
  const [menu, setMenu] = useState<{ page: string; x: number; y: number } | null>(null)
  // Set once a press has turned into a drag, so that the selection event after it doesn't open the
  // dragged page. It is a ref because changing it needs no new render.
  const dragged = useRef(false)
  const view = useRef<HTMLElement | null>(null)
  // The callback has to keep its identity. React would otherwise detach and attach the ref again
  // on each render, setting `view` to null in between.
  const hold = useCallback((viewport: HTMLElement | null) => {
    view.current = viewport
  }, [])
  // Holds the function that ends the latest drag, so that unmounting the list also ends a drag in
  // progress.
  const stopDrag = useRef(() => {})
  useEffect(() => () => stopDrag.current(), [])
  // Keeps the current page visible when it changes from elsewhere, for example after a new page is
  // added. 'nearest' avoids scrolling if the row is already in view.
  useEffect(() => {
    view.current?.querySelector('[aria-current="page"]')?.scrollIntoView({ block: 'nearest' })
  }, [current])

  // Three pages and a divider without a title need three row heights plus 8 px.
  const natural = shown.reduce(
    (sum, { divider, title }) => sum + (divider && !title ? DIVIDER_HEIGHT : PAGE_ROW_HEIGHT),
    0,
  )
  // In a window 800 px high, the automatic height stops growing at 200 px and the list scrolls.
  const automatic = Math.min(natural, Math.round(windowHeight * MAX_DEFAULT_HEIGHT))
  // Releasing the resize handle exactly at the automatic height stores null, so the list follows
  // the number of pages again instead of keeping a fixed height.
  const height = chosen ?? automatic
  const find = COMMANDS_BY_ID.get('edit.find')

  // Ends renaming even if the name is rejected. A null name cancels, and an empty or unchanged one
  // makes no edit. Names of dividers pass through `dividerName`, so that typing a title keeps the
  // page a divider.
  const rename = ({ page, divider }: PageListEntry, name: string | null) => {
    ed.ui.set({ renaming: null })
    if (name === null) return
    const stored = divider ? dividerName(name) : name.trim()
    if (stored && stored !== page.name) ed.setProps([page.guid], { name: stored }, 'Rename page')
  }

  return (
    <PanelSection
      title={t('Pages')}
      className="pages"
      collapsible
      open={open}
      onOpenChange={setOpen}
      actions={
        <>
          {find && (
            <IconButton
              icon="24.search.small"
              tone="secondary"
              label={t(find.label)}
              shortcut={shortcutOf(find)}
              onClick={() => runEditorCommand(ed, find.id)}
            />
          )}
          <EditorOnlyControls>
            <IconButton
              icon="24.plus.small"
              tone="secondary"
              label={t('Add new page')}
              onClick={() => {
                setOpen(true)
                createPageAndStartRenaming(ed)
              }}
            />
          </EditorOnlyControls>
        </>
      }
    >
      <ScrollArea viewportRef={hold} className="pages-list" style={{ height: height + SPACE_AT_END }}>
        <div>
          {shown.map((each) => {
            const { page, divider, title } = each
            const { guid } = page
            return (
              <PageRow
                key={guid}
                id={guid}
                name={page.name}
                current={guid === current}
                renaming={renaming === guid}
                divider={divider}
                dividerTitle={title}
                drop={drop?.row === guid ? drop.position : undefined}
                focusable={guid === current}
                onSelect={() => {
                  // This selection event belongs to a drag that has just ended, so use up the flag
                  // and leave the current page alone.
                  if (dragged.current) dragged.current = false
                  else if (guid !== current) ed.engine.setCurrentPage(guid)
                }}
                onRename={(name, exit) => {
                  rename(each, name)
                  if (exit === 'enter' || exit === 'escape') ed.focusCanvas()
                }}
                // After a click, return the focus to the canvas, so that Space pans there.
                onPointerUp={({ button }) => button === 0 && renaming === null && ed.focusCanvas()}
                onPointerDown={(event) => {
                  // Start each press with a clear flag. A drag that ended without a selection
                  // event would otherwise swallow the next click.
                  dragged.current = false
                  if (event.button !== 0 || renaming !== null || !view.current) return
                  stopDrag.current = startPageDrag(event, guid, {
                    ed,
                    view: view.current,
                    pitch: PAGE_ROW_HEIGHT,
                    show: setDrop,
                    onDragged: () => {
                      dragged.current = true
                    },
                  })
                }}
                onDoubleClick={() => ed.ui.set({ renaming: { kind: 'page', id: guid } })}
                onContextMenu={(event) => {
                  event.preventDefault()
                  setMenu({ page: guid, x: event.clientX, y: event.clientY })
                }}
              />
            )
          })}
        </div>
      </ScrollArea>
      {menu && (
        <ContextMenu
          context
          label={t('Page')}
          at={menu}
          entries={createPageMenu(ed, menu.page)}
          onSelect={(id) => void runPageMenuItem(ed, menu.page, id)}
          onClose={() => setMenu(null)}
        />
      )}
      <ResizeHandle
        side="bottom"
        value={height}
        min={PAGE_ROW_HEIGHT}
        max={Math.max(PAGE_ROW_HEIGHT, Math.round(windowHeight * MAX_HEIGHT))}
        defaultValue={automatic}
        onChange={(next, { final }) => ed.ui.set({ pagesHeight: final && next === automatic ? null : next })}
      />
    </PanelSection>
  )
}
