/*
 * Shows a floating window that finds designs by typed text, by a pasted image or by similarity to
 * a layer. A `VisualSearch` object holds the state, and the components subscribe to it and pass
 * user input back through its methods, so the window itself keeps almost no state. The window
 * exists while `visualSearch` is set in the UI state. Clicking a result inserts it into the
 * document, or opens its file if the editor is view-only.
 */
import {
  type ClipboardEvent,
  type MouseEvent,
  useEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import type { EnginePixels } from '../../../../../engine/index.ts'
import { formatMegabytes } from '../../../../shared/i18n/file-sizes.ts'
import { t as text } from '../../../../shared/i18n/index.ts'
import type { SearchHit } from '../../../../shared/store/index.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import {
  Banner,
  ContextMenu,
  EmptyState,
  FloatingPanel,
  IconButton,
  SearchField,
  Select,
  Spinner,
  showToast,
  useT,
} from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { useLibraries } from '../../libraries/hooks.ts'
import { editorBridge } from '../../route/spare-page.ts'
import { indexNextPart } from '../../search/attach-indexer.ts'
import { getEmbedder } from '../../search/embedder.ts'
import { insertSearchResult, openFileOfResult } from '../../search/insert-result.ts'
import { StoredThumbnail } from '../../search/StoredThumbnail.tsx'
import { decodeSearchImage } from '../../search/search-images.ts'
import type { SearchModelsState } from '../../search/search-models.ts'
import { createEditorSearchSource } from '../../search/search-source.ts'
import { VisualSearch } from './search.ts'
import './visual-search.css'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /**
     * Set while the search window is open. Each request to open the window increases `count`, which resets its content.
     * If `layer` is set, the window searches for designs similar to this layer.
     */
    visualSearch?: { count: number; layer?: { nodeId: string; name: string } | null } | null
  }
}

const WIDTH = 640
/**
 * Distance in px from the top of the browser window to the anchor.
 */
const TOP = 96

/**
 * The count serves as the key, so a new request remounts the window with a new search instead of
 * updating the old one.
 */
export function VisualSearchHost() {
  const request = useUi((ui) => ui.visualSearch)
  return request ? <SearchWindow key={request.count} layer={request.layer} /> : null
}

/**
 * A file without a key gets no search source, and without the editor bridge there are no models to
 * watch or download.
 */
const createSearch = (ed: EditorController) =>
  new VisualSearch({
    repo: getStoreClient().search,
    embedder: getEmbedder,
    models: editorBridge()?.ai ?? null,
    source: ed.source.fileKey ? createEditorSearchSource(ed, ed.source.fileKey) : null,
    decode: decodeSearchImage,
    indexMoreDesigns: indexNextPart,
  })

function SearchWindow({ layer }: { layer?: { nodeId: string; name: string } | null }) {
  const t = useT()
  const ed = useEditor()
  // The initializer runs on mount, so later renders keep using the same search object and its
  // results.
  const [search] = useState(() => createSearch(ed))
  // A rectangle of zero size that centers the panel: in a window 1440 px wide, x is 720 − 320 =
  // 400. It is computed on mount, so resizing the browser window doesn't move the anchor.
  const [anchor] = useState(() => new DOMRect(window.innerWidth / 2 - WIDTH / 2, TOP))
  const state = useSyncExternalStore(search.state.subscribe, search.state.get)
  // `hits` is unset while there are no results to speak of, which shows the introduction, whereas
  // an empty list shows a "no results" message. An error takes precedence over both. Existing hits
  // stay visible during a new search, as the spinner appears only without them.
  const { hits, image, error, models } = state
  useEffect(() => {
    const off = search.watchModels()
    // Only undefined means an ordinary search. Null is passed on too, so a request for a similar
    // search without a layer still reaches `searchSimilarTo`.
    if (layer !== undefined) void search.searchSimilarTo(layer)
    // The subscription ends before the search is disposed of. Closing the window and replacing it
    // with a new request both come through here.
    return () => {
      off()
      search.dispose()
    }
  }, [search, layer])
  const onPaste = (event: ClipboardEvent) => {
    // Takes the first image among the pasted items. The type is checked as well as the kind, since
    // other files can be pasted too.
    const file = [...event.clipboardData.items]
      .find(({ kind, type }) => kind === 'file' && type.startsWith('image/'))
      ?.getAsFile()
    // Text and other content continue to the search field as a normal paste.
    if (!file) return
    event.preventDefault()
    // Keeps handlers further up in the component tree from also acting on the pasted image.
    event.stopPropagation()
    void search.searchByImage(file)
  }
  const content = useRef<HTMLDivElement>(null)
  /**
   * Moves the focus to the search field. Call this when a focused button disappears: without focus in the window,
   * Escape wouldn't close it.
   */
  const focusField = () => content.current?.querySelector('input')?.focus()
  // The banner's button goes away once the download starts, so the focus is moved beforehand.
  const download = () => {
    focusField()
    void search.downloadModelsAndIndex()
  }
  // The remove button disappears together with the image, so the focus has to move first here as
  // well.
  const removeImage = () => {
    focusField()
    search.searchTypedText('')
  }
  // Clearing the request makes the host unmount this window, and the effect's cleanup then
  // disposes of the search. The focus goes back to the canvas so that the keyboard works there
  // again.
  const close = () => {
    ed.ui.set({ visualSearch: null })
    ed.focusCanvas()
  }
  return (
    <FloatingPanel
      title={t('Visual search')}
      anchor={anchor}
      placement="bottom-start"
      gap={0}
      width={WIDTH}
      className="visual-search"
      onClose={close}
    >
      <div ref={content} className="visual-search-content" onPaste={onPaste}>
        <SearchField
          size="large"
          autoFocus
          value={state.text}
          onChange={(typed) => search.searchTypedText(typed)}
          onSubmit={() => void search.search()}
          label={t('Search designs')}
          placeholder={t('Type what it shows, or paste an image')}
        />
        {image && (
          <div className="visual-search-image">
            <PixelCanvas image={image.pixels} />
            <span>{image.label}</span>
            <IconButton icon="24.close" label={t('Remove image')} onClick={removeImage} />
          </div>
        )}
        {models && <ModelDownloadBanner models={models} onDownload={download} />}
        <SearchFilters search={search} />
        <div className="visual-search-results" aria-busy={state.busy}>
          {error ? (
            <EmptyState icon="24.search" title={error} />
          ) : hits?.length ? (
            <ul className="visual-search-grid">
              {hits.map((hit) => (
                <ResultTile key={`${hit.doc.fileKey}/${hit.doc.nodeId}`} ed={ed} hit={hit} />
              ))}
            </ul>
          ) : hits ? (
            <EmptyState
              icon="24.search"
              title={
                image
                  ? t('Nothing looks like this')
                  : t('No results for “{query}”', { query: state.text.trim() })
              }
            />
          ) : (
            !state.busy && (
              <EmptyState
                icon="24.search"
                title={t('Find a design by how it looks')}
                body={t(
                  'Designs of all your files come up here. Files are looked through while they are open.',
                )}
              />
            )
          )}
          {state.busy && !hits && <Spinner className="visual-search-busy" />}
        </div>
      </div>
    </FloatingPanel>
  )
}

/**
 * Reads the filters from the search state rather than keeping copies, so the menus show what the
 * search uses. Changing one passes only that field to `setFilters`.
 */
function SearchFilters({ search }: { search: VisualSearch }) {
  const t = useT()
  const { sort, library } = useSyncExternalStore(search.state.subscribe, search.state.get)
  // An enabled library whose name isn't known is still offered, under the general label "Library".
  const { enabled, names } = useLibraries()
  return (
    <div className="visual-search-filters">
      <Select
        label={t('Search in')}
        variant="ghost"
        width="hug"
        value={library}
        options={[
          { value: '', label: t('All files') },
          ...enabled.map((key) => ({ value: key, label: names.get(key) ?? t('Library') })),
        ]}
        onChange={(next) => search.setFilters({ library: next })}
      />
      <Select
        label={t('Sort by')}
        variant="ghost"
        width="hug"
        value={sort}
        options={[
          { value: 'relevance', label: t('Most relevant') },
          { value: 'modified', label: t('Last modified') },
        ]}
        onChange={(next) => search.setFilters({ sort: next })}
      />
    </div>
  )
}

/** Offers to download the AI models that are needed to search by appearance, and shows the progress of the download. */
function ModelDownloadBanner({ models, onDownload }: { models: SearchModelsState; onDownload: () => void }) {
  const t = useT()
  const { state, bytes, received = 0, error } = models
  // There is nothing to offer when the models are present or can't be had. The remaining states,
  // apart from a running download, share the banner with the button below.
  if (state === 'ready' || state === 'unavailable') return null
  if (state === 'downloading') {
    // `received` defaults to 0, and the lower bound of 1 avoids dividing by zero while the size is
    // 0. Rounding down keeps 100% from showing early: 299 of 300 bytes gives 99.
    const percent = Math.floor((received / Math.max(1, bytes)) * 100)
    return <Banner icon="24.info">{t('Downloading… {percent}%', { percent })}</Banner>
  }
  // After a failure, the error text replaces the offer but the button stays, so the user can try
  // again.
  return (
    <Banner
      tone={state === 'error' ? 'danger' : 'default'}
      action={{ label: t('Download'), onClick: onDownload }}
    >
      {error ??
        t(
          'Names are searched. Download the models ({size}) to search by looks and meaning; nothing leaves this computer.',
          {
            size: formatMegabytes(bytes),
          },
        )}
    </Banner>
  )
}

function PixelCanvas({ image: { width, height, pixels } }: { image: EnginePixels }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    // `ImageData` throws unless the array holds four bytes for each pixel of the given size. The
    // drawing runs in an effect because the canvas must exist first, and it depends on the size
    // too, since changing a canvas's width or height erases it.
    canvas.current?.getContext('2d')?.putImageData(new ImageData(pixels, width, height), 0, 0)
  }, [pixels, width, height])
  return <canvas ref={canvas} width={width} height={height} />
}

/**
 * Tells two failures apart: a falsy result shows a neutral message, while a thrown error shows its
 * own text as an error. The window stays open in either case and also after success, when only the
 * focus moves to the canvas. The translation function is imported directly, as hooks can't be used
 * outside components.
 */
async function insertResult(ed: EditorController, hit: SearchHit) {
  try {
    if (await insertSearchResult(ed, hit)) return ed.focusCanvas()
    showToast({ message: text("The design couldn't be inserted") })
  } catch (error) {
    showToast({ kind: 'error', message: (error as Error).message })
  }
}

function ResultTile({ ed, hit }: { ed: EditorController; hit: SearchHit }) {
  const t = useT()
  // In a view-only editor, a click opens the result's file and the menu's "Insert" entry is
  // disabled, so neither route changes the document.
  const viewOnly = useUi((ui) => ui.viewOnly === true)
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null)
  const { name, fileName, pageName } = hit.doc
  // Opening can fail, and nothing awaits this promise, so the error is caught and shown here.
  const show = () =>
    void openFileOfResult(hit).catch((error: Error) => showToast({ kind: 'error', message: error.message }))
  const place = () => void insertResult(ed, hit)
  // Serves both a right click on the tile and a click on its "More" button, and places the menu at
  // the pointer.
  const openMenu = (event: MouseEvent) => {
    // Suppresses the browser's own context menu, which would otherwise appear along with this one.
    event.preventDefault()
    setMenu({ x: event.clientX, y: event.clientY })
  }
  return (
    <li>
      <button
        type="button"
        className="visual-search-tile"
        title={`${name}\n${fileName} · ${pageName}`}
        onClick={viewOnly ? show : place}
        onContextMenu={openMenu}
      >
        <span className="visual-search-thumb">
          <StoredThumbnail hit={hit} />
        </span>
        <strong>{name}</strong>
        <small>{fileName}</small>
      </button>
      <IconButton icon="24.more" label={t('More')} className="visual-search-more" onClick={openMenu} />
      {menu && (
        <ContextMenu
          context
          label={name}
          at={menu}
          entries={[
            { id: 'place', label: t('Insert'), disabled: viewOnly },
            { id: 'open', label: t('Open in its file') },
          ]}
          onSelect={(id) => (id === 'place' ? place() : show())}
          onClose={() => setMenu(null)}
        />
      )}
    </li>
  )
}
