/*
 * Shows a dialog that lists what can be exported on the current page and exports the ticked
 * entries. useExportEntries reads the entries from the engine, ExportDialogBody keeps track of
 * what is unticked, and each row is drawn by ExportRow. An export splits the settings into still
 * images and animations: the stills are saved first while the dialog is open, and the animations
 * follow after it has closed.
 */
import { useMemo, useRef, useState } from 'react'
import {
  animatedFileName,
  isAnimatedSetting,
  parseAnimatedSetting,
} from '../../../../shared/export/animated/settings.ts'
import { describeSetting, exportFileName } from '../../../../shared/export/setting-labels.ts'
import type { Setting } from '../../../../shared/export/settings.ts'
import { Button, Checkbox, Dialog, tooltipProps, useT, VirtualList } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import {
  ALL_BUT_GEOMETRY,
  useCurrentPage,
  useDocumentVersion,
  useEditor,
  useUi,
} from '../../controller/hooks.ts'
import { exportAnimated } from '../../export/animated/run.ts'
import { exportItems } from '../../export/run.ts'
import { LayerThumb } from '../../layers/LayerThumb.tsx'
import { layerThumbnailsOf } from '../../layers/layer-thumbnails.ts'
import './export-dialog.css'

/**
 * Reading from a destroyed engine has to be avoided, so the list of entries checks this first. The
 * export commands also use it to decide whether they are enabled.
 */
export const canExport = (ed: EditorController): boolean => !ed.engine.destroyed

/** Height of a row in px. */
const ROW_HEIGHT = 48
/** Maximum number of rows that are visible without scrolling. */
const MAX_VISIBLE_ROWS = 7

/**
 * A page or layer with the settings that can be exported. After useExportEntries has filtered
 * them, there is at least one setting, which ExportRow relies on.
 */
interface ExportEntry {
  guid: string
  name: string
  exportSettings: readonly Setting[]
}

/** Returns the layers on the current page that have export settings, and the page itself if it has some. */
function useExportEntries(): ExportEntry[] {
  const ed = useEditor()
  const page = useCurrentPage(ed.store)
  // The engine and the page id stay the same when the document is edited, so this number is what
  // makes the memo below run again.
  const version = useDocumentVersion(ALL_BUT_GEOMETRY)
  return useMemo(() => {
    if (!canExport(ed) || version < 0) return []
    const whole = ed.engine.readNode(page, { fields: ['name', 'exportSettings'] })
    const own = { guid: page, name: whole?.name ?? '', exportSettings: whole?.exportSettings ?? [] }
    const layers = ed.engine.exportList(page) as unknown as ExportEntry[]
    // The page comes first, then its layers. An entry that has no settings left is dropped: a
    // layer with PNG and MP4 but no timeline of its own stays with PNG only, and one with just MP4
    // disappears.
    return [own, ...layers].flatMap((entry) => {
      // Ignore settings for animated formats unless the layer is the frame to which an animation timeline belongs. When
      // a frame is moved into another frame, it loses its timeline.
      const plays = () => ed.engine.motionTimeline(entry.guid)?.root === entry.guid
      const exportSettings = entry.exportSettings.filter((setting) => !isAnimatedSetting(setting) || plays())
      return exportSettings.length > 0 ? { ...entry, exportSettings } : []
    })
  }, [ed, page, version])
}

export const ExportDialog = () => useUi((ui) => Boolean(ui.exportDialog)) && <ExportDialogBody />

/** Dialog that exports everything with export settings on the current page. */
function ExportDialogBody() {
  const t = useT()
  const ed = useEditor()
  const entries = useExportEntries()
  // Holds what is unticked rather than what is ticked, so that everything starts ticked, including
  // layers that get export settings while the dialog is open.
  const [unticked, setUnticked] = useState<ReadonlySet<string>>(new Set())
  const [busy, setBusy] = useState(false)
  const ticked = entries.filter(({ guid }) => !unticked.has(guid))
  // Counts files, not layers: two ticked layers with two settings and one setting make 3. At 0 the
  // Export button is disabled.
  const files = ticked.reduce((sum, { exportSettings }) => sum + exportSettings.length, 0)

  // Lets close reach the export that is in progress. Nothing on screen depends on it, so it is a
  // ref and not state.
  const running = useRef<AbortController | null>(null)
  // Cancels the export of still images if one is running. Animations aren't affected, because
  // exportAnimated doesn't get the controller.
  const close = () => {
    running.current?.abort()
    ed.ui.set({ exportDialog: false })
    ed.focusCanvas()
  }
  const run = async () => {
    setBusy(true)
    const end = new AbortController()
    running.current = end
    // One item per entry, with all its still settings. The page itself is passed without a ref,
    // and entries with only animated settings are left out.
    const stills = ticked
      .map(({ guid, name, exportSettings }) => ({
        ...(guid !== ed.store.page && { ref: guid }),
        name,
        settings: exportSettings.filter((setting) => !isAnimatedSetting(setting)),
      }))
      .filter(({ settings }) => settings.length > 0)
    // Unlike the stills, each animated setting becomes a job of its own, so a frame with two of
    // them gives two jobs.
    const animations = ticked.flatMap(({ guid, name, exportSettings }) =>
      exportSettings
        .filter(isAnimatedSetting)
        .map((setting) => ({ root: guid, name, settings: parseAnimatedSetting(setting) })),
    )
    try {
      // Without stills there is nothing to save first, and the run goes straight on to the
      // animations. The second check stops it if the user closed the dialog during the export;
      // otherwise the animations would start after a cancel.
      const isSaved = stills.length === 0 || (await exportItems(ed, stills, end))
      // If nothing was saved, keep the dialog open, so that the user can try again.
      if (!isSaved || end.signal.aborted) return
      // Has to come after the check of the signal, because close aborts this same controller.
      close()
      // Rendering animations takes a while. It continues after the dialog has closed, and shows its progress in a
      // message.
      if (animations.length > 0) await exportAnimated(ed, animations)
    } finally {
      // Also runs after the early return and after an error, so that the Export button can be used
      // again.
      setBusy(false)
    }
  }
  const check = (guid: string, on: boolean) => {
    // React compares state by identity, so changing the existing set in place wouldn't render the
    // rows again.
    const next = new Set(unticked)
    if (on) next.delete(guid)
    else next.add(guid)
    setUnticked(next)
  }
  // The selection is set before the zoom, because zooming to the selection depends on it. For the
  // page, the selection is cleared and the whole page is fitted instead.
  const locate = (guid: string) => {
    const isPage = guid === ed.store.page
    ed.engine.setSelection(isPage ? [] : [guid])
    ed.engine.command(isPage ? 'ZOOM_TO_FIT' : 'ZOOM_TO_SELECTION')
  }
  // Gives nothing for an index without an entry, for example if the list has just become shorter.
  const row = (index: number) => {
    const entry = entries[index]
    return (
      entry && (
        <ExportRow
          key={entry.guid}
          entry={entry}
          checked={!unticked.has(entry.guid)}
          onCheck={(on) => check(entry.guid, on)}
          onLocate={() => locate(entry.guid)}
        />
      )
    )
  }
  const footer = (
    <>
      <Button onClick={close}>{t('Cancel')}</Button>
      <Button variant="primary" loading={busy} disabled={files === 0} onClick={() => void run()}>
        {t('Export')}
      </Button>
    </>
  )
  return (
    <Dialog open draggable size="medium" title={t('Export')} onClose={close} footer={footer}>
      {entries.length === 0 ? (
        <div className="export-nothing">
          <p>{t("There's nothing to export on this page.")}</p>
          <p>{t('Add export settings to layers in the Design panel to export them from here.')}</p>
        </div>
      ) : (
        <div
          className="export-list"
          style={{ height: Math.min(entries.length, MAX_VISIBLE_ROWS) * ROW_HEIGHT }}
        >
          <VirtualList count={entries.length} rowHeight={ROW_HEIGHT} renderRow={row} />
        </div>
      )}
    </Dialog>
  )
}

/**
 * Animated and still settings have separate naming functions, and an animated setting has to be
 * parsed first.
 */
const exportedFileName = (name: string, setting: Setting) =>
  isAnimatedSetting(setting)
    ? animatedFileName(name, parseAnimatedSetting(setting))
    : exportFileName(name, setting)

interface ExportRowProps {
  entry: ExportEntry
  checked: boolean
  onCheck: (on: boolean) => void
  onLocate: () => void
}

/**
 * Shows one entry with its settings and size. The tooltip lists the names of all files that it
 * would produce, one per line.
 */
function ExportRow({ entry, checked, onCheck, onLocate }: ExportRowProps) {
  const t = useT()
  const ed = useEditor()
  const { guid, name, exportSettings } = entry
  // Measures with the first setting only, even if others have another scale. Empty refs stand for
  // the page, for which the export passes no ref either.
  const size = useMemo(() => {
    const refs = guid === ed.store.page ? [] : [guid]
    return ed.engine.exportInfo(refs, exportSettings[0]!)?.targets[0]
  }, [ed, entry])
  const settings = exportSettings.map(describeSetting).join(', ')
  // Sizes are rounded for display: 99.6 × 50.2 appears as 100 × 50. Without a size, only the
  // settings are shown.
  const detail = size ? `${settings} · ${Math.round(size.width)} × ${Math.round(size.height)}` : settings
  const names = exportSettings.map((setting) => exportedFileName(name, setting)).join('\n')
  return (
    <div className="export-layer">
      <Checkbox hideLabel label={t('Export {name}', { name })} checked={checked} onChange={onCheck} />
      <button
        type="button"
        className="export-thumb"
        aria-label={t('Find on canvas')}
        {...tooltipProps(t('Find on canvas'))}
        onClick={onLocate}
      >
        <LayerThumb thumbs={layerThumbnailsOf(ed)} node={guid} icon="24.frame" />
      </button>
      <span className="export-entry" {...tooltipProps(names)}>
        <span>{name}</span>
        <small>{detail}</small>
      </span>
    </div>
  )
}
