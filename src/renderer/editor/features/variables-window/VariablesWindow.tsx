/*
 * Puts the variables window together and owns its frame: position, size, focus, file drops and the
 * overlays opened from inside. `VariablesWindow` creates the model and provides it to the sidebar,
 * table and actions, which report back by setting `menu` or `popover` in it. Those two states
 * decide which overlay is drawn next to the window. Token files arrive by a drop or through the
 * import button, and both ways wait for the editor to be free before they import into the
 * collection. The rectangle is kept outside the component, so it survives closing.
 */
import { type CSSProperties, type DragEvent, type PointerEvent, useEffect, useRef, useState } from 'react'
import { VAR_TYPE_LABEL, VAR_TYPES, type VarType } from '../../../../shared/variables/values.ts'
import {
  Button,
  ContextMenu,
  EmptyState,
  Icon,
  IconButton,
  MenuButton,
  ReturnFocusProvider,
  SearchField,
  startHeaderDrag,
  useT,
} from '../../../design/index.ts'
import { VAR_TYPE_ICON } from '../../panel/variables/asset-icons.tsx'
import {
  createVariable,
  importTokenFiles,
  isTokenFile,
  pickJsonFiles,
  readTextFiles,
} from '../../variables/index.ts'
import { createCollectionAndEditName } from './add-collection.ts'
import { useVariablesForDeleteCommand } from './delete-target.ts'
import { EditVariablePopover, EditVariablesPopover } from './EditPopovers.tsx'
import { ReorderCollectionsPopover } from './ReorderCollectionsPopover.tsx'
import { Sidebar } from './Sidebar.tsx'
import { ValuePopover } from './ValuePopover.tsx'
import { VariableTable } from './VariableTable.tsx'
import { handleWindowKey } from './window-keys.ts'
import { useVariablesWindow, useWindowModel, WindowProvider } from './window-model.ts'
import {
  defaultWindowRect,
  fitIntoViewport,
  rememberedWindow,
  resizeWindowRect,
  WINDOW_EDGES,
  type WindowEdge,
  type WindowRect,
} from './window-rect.ts'
import './variables-window.css'

const viewportSize = () => ({ w: window.innerWidth, h: window.innerHeight })

/** The window that lists the file's variables. It stays open while the user works on the canvas. */
export function VariablesWindow() {
  const t = useT()
  const root = useRef<HTMLElement>(null)
  const model = useWindowModel(root)
  const { rect, place, startResize } = useResizableWindowRect()
  const [dropping, setDropping] = useState(false)
  // Takes the focus when the window opens, so that `onKeyDown` on the section receives keys at
  // once. The section can be focused from code because of its `tabIndex` of -1.
  useEffect(() => root.current?.focus({ preventScroll: true }), [])
  useVariablesForDeleteCommand(root, model)
  const { menu, popover, set } = model
  // The focus goes back to the canvas, because the focused element disappears along with the
  // window.
  const close = () => {
    model.ed.ui.set({ variablesOpen: false })
    model.ed.focusCanvas()
  }
  // Tells whether a drag carries files and a collection can take them. During a drag the browser
  // reveals only the types, so the file names can't be checked before the drop.
  const takesFiles = (event: DragEvent) =>
    model.collection !== null && !model.locked && event.dataTransfer.types.includes('Files')
  const onDrop = async (event: DragEvent) => {
    setDropping(false)
    // Other drags, such as text into the search field, keep the browser's own behaviour.
    if (!event.dataTransfer.types.includes('Files')) return
    // Files dropped here must not reach the canvas, which would insert them.
    event.preventDefault()
    event.stopPropagation()
    const { ed, collection } = model
    // The files are copied into an array before the first `await`, because the browser empties the
    // drag data once the event is over.
    const files = [...event.dataTransfer.files].filter(isTokenFile)
    if (!takesFiles(event) || !collection || files.length === 0) return
    const texts = await readTextFiles(files)
    // The import goes to the collection shown at the time of the drop, even if the user has
    // switched to another one while the files were read.
    if (await ed.whenFree()) importTokenFiles(ed, collection.id, texts)
  }
  const closePopover = () => set({ popover: null })
  return (
    <WindowProvider value={model}>
      <ReturnFocusProvider value={model.focus}>
        <section
          ref={root}
          role="dialog"
          aria-label={t('Variables')}
          tabIndex={-1}
          className="ds-popover variables-window"
          data-dropping={dropping ? '' : undefined}
          style={{ left: rect.x, top: rect.y, width: rect.w, height: rect.h } as CSSProperties}
          onKeyDown={(event) => handleWindowKey(event, model, close)}
          onDragOver={(event) => {
            if (!event.dataTransfer.types.includes('Files')) return
            // A browser accepts a drop only where `dragover` was prevented. Files that can't be
            // imported are handled here too, with the effect "none", so that the canvas below
            // doesn't react to them.
            event.preventDefault()
            event.stopPropagation()
            event.dataTransfer.dropEffect = takesFiles(event) ? 'copy' : 'none'
            setDropping(takesFiles(event))
          }}
          onDragLeave={(event) => {
            // `dragleave` also fires when the pointer moves onto a child element. The highlight
            // goes off only when the pointer enters something outside the window.
            if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setDropping(false)
          }}
          onDrop={onDrop}
        >
          <header
            className="variables-title"
            onPointerDown={(event) => {
              // A header drag changes only the position and keeps the size.
              if (startHeaderDrag(event, root.current, (x, y) => place({ ...rect, x, y }))) model.focus()
            }}
          >
            <h2>{t('Variables')}</h2>
            <SearchField value={model.query} onChange={(query) => set({ query })} />
            <IconButton icon="24.close.small" label={t('Close')} onClick={close} />
          </header>
          <div className="variables-body">
            <Sidebar />
            <main>
              <CollectionContent />
              <TableActions />
            </main>
          </div>
          {WINDOW_EDGES.map((edge) => (
            <i
              key={edge}
              className="variables-edge"
              data-edge={edge}
              onPointerDown={(event) => startResize(event, edge)}
            />
          ))}
        </section>
        {menu && (
          <ContextMenu
            at={menu}
            entries={menu.choices.map((choice, i) =>
              choice === '-' ? choice : { ...choice, id: String(i) },
            )}
            onSelect={(id) => {
              // Entries get their index in `choices` as their id, so the id leads straight back to
              // the choice to run. Separators have no action.
              const choice = menu.choices[Number(id)]
              if (choice && choice !== '-') choice.run()
            }}
            onClose={() => {
              set({ menu: null })
              model.focus()
            }}
          />
        )}
        {popover?.kind === 'variable' && <EditVariablePopover {...popover} onClose={closePopover} />}
        {popover?.kind === 'variables' && <EditVariablesPopover {...popover} onClose={closePopover} />}
        {popover?.kind === 'reorder' && <ReorderCollectionsPopover {...popover} onClose={closePopover} />}
        {(popover?.kind === 'alias' || popover?.kind === 'color' || popover?.kind === 'easing') && (
          <ValuePopover {...popover} onClose={closePopover} />
        )}
      </ReturnFocusProvider>
    </WindowProvider>
  )
}

/**
 * Returns the window's rectangle and the functions that move and resize it. The window opens where the user left it,
 * but always inside the page.
 */
function useResizableWindowRect() {
  // The viewport size is state, so resizing the browser renders the window again with a rectangle
  // that fits.
  const [view, setView] = useState(viewportSize)
  const [savedRect, setKept] = useState(rememberedWindow.rect)
  useEffect(() => {
    const follow = () => setView(viewportSize())
    window.addEventListener('resize', follow)
    return () => window.removeEventListener('resize', follow)
  }, [])
  // The fitted rectangle is not saved. If the browser window shrinks and grows again, the
  // variables window returns to the place the user gave it. With nothing saved, the default
  // follows the viewport.
  const rect = savedRect ? fitIntoViewport(savedRect, view) : defaultWindowRect(view)
  // Saves the rectangle twice: in the module's object for the next time the window opens, and in
  // state to render it now.
  const moveTo = (next: WindowRect) => {
    rememberedWindow.rect = next
    setKept(next)
  }
  const startResize = (event: PointerEvent, edge: WindowEdge) => {
    if (event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    // `rect` and `press` both stay as they were at the press, so each move applies the whole
    // distance to the starting rectangle. Moving from 500 to 530 and then to 540 gives 30 and then
    // 40, with no error adding up.
    const press = { x: event.clientX, y: event.clientY }
    // One signal removes the move listener and both end listeners together. They are on `window`
    // because the pointer soon leaves the thin edge.
    const stop = new AbortController()
    const { signal } = stop
    window.addEventListener(
      'pointermove',
      (move) =>
        moveTo(resizeWindowRect(rect, edge, move.clientX - press.x, move.clientY - press.y, viewportSize())),
      { signal },
    )
    // A cancelled pointer sends no `pointerup`, so without the second event the window would go on
    // following the pointer.
    for (const end of ['pointerup', 'pointercancel'])
      window.addEventListener(end, () => stop.abort(), { signal })
  }
  return { rect, place: moveTo, startResize }
}

/**
 * Shows the table, or an invitation to create a collection if there is none. Under a table without
 * rows, the text names the search as the cause only if the collection does have variables.
 */
function CollectionContent() {
  const t = useT()
  const model = useVariablesWindow()
  const { collection, variables, table, query, locked, viewing } = model
  if (!collection)
    return (
      <EmptyState
        title={t('No variables yet')}
        body={t('A collection holds variables such as colors and spacings, with a value for each mode.')}
        action={
          viewing
            ? undefined
            : { label: t('Create collection'), onClick: () => createCollectionAndEditName(model) }
        }
      />
    )
  return (
    <>
      <VariableTable />
      {table.order.length === 0 && (
        <p className="variables-none">
          {query && variables.length
            ? t('No results for “{query}”', { query })
            : locked
              ? t('No variables yet')
              : t('Create a variable, or drop design token files here')}
        </p>
      )}
    </>
  )
}

/** The buttons below the table, which create variables and import modes. */
function TableActions() {
  const t = useT()
  const { ed, collection, group, locked, selectCreated, set } = useVariablesWindow()
  if (!collection || locked) return null
  // Creates the variable in the current group, then opens its name for editing and selects it. The
  // search is cleared as well, since it could hide the new row.
  const create = (type: VarType) => {
    const made = createVariable(ed, collection.id, type, group)
    if (!made) return
    set({ query: '', renaming: { kind: 'variable', id: made } })
    selectCreated([made])
  }
  const load = async () => {
    const files = await pickJsonFiles(true)
    // Choosing no files imports nothing. The wait comes after the file dialog, because the editor
    // may have become busy while it was open.
    if (files.length && (await ed.whenFree())) importTokenFiles(ed, collection.id, files)
  }
  return (
    <footer className="variables-actions">
      <MenuButton
        className="ds-button"
        data-variant="ghost"
        label={t('Create variable')}
        placement="top"
        entries={VAR_TYPES.map((type) => ({
          id: type,
          label: t(VAR_TYPE_LABEL[type]),
          icon: VAR_TYPE_ICON[type],
        }))}
        onSelect={(type) => create(type as VarType)}
      >
        <span className="ds-button-content">
          <Icon name="24.plus.small" />
          {t('Create variable')}
        </span>
      </MenuButton>
      <Button variant="ghost" icon="24.vuzir" onClick={load}>
        {t('Import modes')}
      </Button>
    </footer>
  )
}
