/*
 * Lists designs with a development status as cards, shown while the UI state has `readyOpen` set
 * and the mode is 'dev'. The designs are read through the engine and the shared viewer document,
 * then filtered and sorted in memory by the choices in `ed.ui`. Since those choices live outside
 * the component, they survive closing and reopening the list. Clicking a card calls
 * `openFocusView`, which clears `readyOpen` itself, so the card doesn't have to close the list.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import {
  filterAndSortDesigns,
  listDesignsWithStatus,
  noDesignsMessage,
  READY_FILTERS,
  READY_SORTS,
  type ReadyItem,
} from '../../../../../shared/dev/review/ready.ts'
import { editedAgo } from '../../../../../shared/i18n/times.ts'
import { EmptyState, IconButton, ScrollArea, Select, useT } from '../../../../design/index.ts'
import { useAssetThumbnail } from '../../../components/thumbnails.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import type { ViewerDoc } from '../../../inspect/viewer-doc.ts'
import { useViewerDoc } from '../viewer-doc.ts'
import '../dev-mode.css'
import { openFocusView } from '../state.ts'
import { StatusTag } from './StatusTag.tsx'
import './review.css'

const THUMBNAIL_SIZE = 280

/** Shows all designs in the file that have a development status, as cards. */
export function ReadyForDev() {
  // The condition is checked in this small wrapper so that the view's hooks, and with them the
  // reading of the designs, run only while the list is open.
  return useUi((ui) => ui.readyOpen === true && ui.mode === 'dev') ? <ReadyForDevView /> : null
}

const readDesignsWithStatus = ({ engine }: EditorController, doc: ViewerDoc): ReadyItem[] =>
  listDesignsWithStatus({
    pages: () => engine.pages(),
    statuses: (page) => doc.devStatuses(page),
    // The result has one entry per id, in the order of `ids`. The nodes go through a map for this,
    // so an id without a node still gets an entry, with 0 for both times.
    times(ids) {
      const fields = ['sectionStatusInfo', 'editInfo']
      const nodes = new Map(engine.readNodes(ids, { fields, rough: true }).map((node) => [node.guid, node]))
      return ids.map((id) => {
        const { editInfo, sectionStatusInfo } = nodes.get(id) ?? {}
        return {
          editedAt: editInfo?.lastEditedAt ?? 0,
          statusAt: sectionStatusInfo?.lastUpdateUnixTimestamp ?? 0,
        }
      })
    },
  })

function ReadyForDevView() {
  const t = useT()
  const ed = useEditor()
  const doc = useViewerDoc()
  const filter = useUi((ui) => ui.readyFilter ?? 'all')
  const sort = useUi((ui) => ui.readySort ?? 'recent')
  // Reading is kept apart from filtering: `doc` is a new object after the document changes and
  // triggers a new read, while another filter or sort order only reruns the memo below.
  const items = useMemo(() => readDesignsWithStatus(ed, doc), [ed, doc])
  const shown = useMemo(() => filterAndSortDesigns(items, filter, sort), [items, filter, sort])
  const view = useRef<HTMLElement>(null)
  // Focus moves into the section once, on mount, so that Escape reaches its key handler without a
  // click first.
  useEffect(() => view.current?.focus({ preventScroll: true }), [])
  const close = () => {
    ed.ui.set({ readyOpen: false })
    ed.focusCanvas()
  }
  const translated = (options: readonly { value: string; label: string }[]) =>
    options.map(({ value, label }) => ({ value, label: t(label) }))
  return (
    <section
      ref={view}
      tabIndex={-1}
      className="dev-ready"
      aria-label={t('Ready for dev')}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return
        // Keeps the same Escape from also reaching React handlers of enclosing elements.
        event.stopPropagation()
        close()
      }}
    >
      <header>
        <h1>{t('Ready for dev')}</h1>
        <small>{items.length}</small>
        <span className="dev-gap" />
        <Select
          label={t('Filter')}
          width="hug"
          value={filter}
          options={translated(READY_FILTERS)}
          onChange={(readyFilter) => ed.ui.set({ readyFilter })}
        />
        <Select
          label={t('Sort')}
          width="hug"
          value={sort}
          options={translated(READY_SORTS)}
          onChange={(readySort) => ed.ui.set({ readySort })}
        />
        <IconButton icon="24.close" label={t('Close')} onClick={close} />
      </header>
      {shown.length ? (
        <ScrollArea>
          <div className="dev-cards">
            {shown.map((item) => (
              <DesignCard key={item.id} item={item} />
            ))}
          </div>
        </ScrollArea>
      ) : (
        <EmptyState size="page" icon="24.dev-brackets" title={noDesignsMessage(filter, t)} />
      )}
    </section>
  )
}

function DesignCard({ item }: { item: ReadyItem }) {
  const t = useT()
  const ed = useEditor()
  // Held in state rather than in a ref, because setting it causes another render, in which the
  // thumbnail hook receives the element. On the first render it is null.
  const [canvas, setCanvas] = useState<HTMLCanvasElement | null>(null)
  useAssetThumbnail(ed, canvas, item.id, THUMBNAIL_SIZE)
  const { id, name, pageName, workflow, status, editedAt, statusAt } = item
  // An unknown time is 0, not undefined, hence `||`: with `editedAt` 0 and `statusAt` 500, 500 is
  // used.
  const edited = editedAgo(editedAt || statusAt)
  return (
    <button type="button" className="dev-card" onClick={() => openFocusView(ed, id)}>
      <span className="dev-card-picture">
        <canvas ref={setCanvas} />
      </span>
      <strong>{name || t('Untitled')}</strong>
      <span>
        <StatusTag quiet workflow={workflow} status={status} />
        {pageName}
      </span>
      {edited && <small>{edited}</small>}
    </button>
  )
}
