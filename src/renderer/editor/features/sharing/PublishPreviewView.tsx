/*
 * Shows the options for a preview, and publishes, unpublishes or exports the file with them. On
 * opening, it asks for two things independently: whether publishing is possible, and which preview
 * already exists. The existing record supplies the initial options and the row with the address.
 * All three actions go through one function, which marks the view as busy so that their buttons
 * are disabled until the action has ended. The options are plain state and take effect only with
 * the next publish or export.
 */
import { useEffect, useMemo, useState } from 'react'
import {
  type PreviewOptions,
  type PreviewRecord,
  parsePreviewOptions,
} from '../../../../shared/preview/preview-package.ts'
import { Banner, Button, Checkbox, Dialog, Select, Switch, showToast, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { showExportResult } from '../../controller/missing-content.ts'
import { createPreviewSharingActions } from './preview.ts'

interface ViewProps {
  onBack: () => void
  onClose: () => void
}

type PreviewAction = 'publish' | 'stop' | 'export'

/**
 * Has the same keys as PreviewAction, so that the error handler can look up the text by the action
 * that failed. The texts are translated there, not here.
 */
const ERROR_MESSAGES = {
  publish: "Couldn't publish the preview: {error}",
  stop: "Couldn't unpublish the preview: {error}",
  export: "Couldn't export the preview: {error}",
}

/**
 * The part of the share dialog that publishes a read-only copy of the file under a public URL, or exports it as an HTML
 * file.
 */
export function PublishPreviewView({ onBack, onClose }: ViewProps) {
  const t = useT()
  const ed = useEditor()
  // Must be memoized: each call returns a new object, and the effect below depends on it. Without
  // this, every render would ask for the status again, store a new result and so cause another
  // render.
  const access = useMemo(() => createPreviewSharingActions(ed), [ed])
  // Null until the answer arrives; Publish stays disabled for that time.
  const [status, setStatus] = useState<{ publish: boolean; reason: string | null } | null>(null)
  const [record, setRecord] = useState<PreviewRecord | null>(null)
  const [options, setOptions] = useState<PreviewOptions>(parsePreviewOptions({}))
  const [busy, setBusy] = useState<PreviewAction | null>(null)
  useEffect(() => {
    // A failed request is treated like a refusal: publishing stays disabled, and the error message
    // appears in the banner.
    access.status().then(setStatus, (error: Error) => setStatus({ publish: false, reason: error.message }))
    access.current().then(
      (current) => {
        // With an existing record, the main button says "Publish again" and the form starts from
        // the options of that preview. If the request fails, the form keeps its defaults and looks
        // as if nothing were published.
        setRecord(current)
        if (current) setOptions(current.options)
      },
      () => {},
    )
  }, [access])

  // Merges into the latest options, so a change to one option keeps the others.
  const change = (patch: Partial<PreviewOptions>) => setOptions((old) => ({ ...old, ...patch }))
  const pages = ed.engine.pages()
  const isChosen = (page: string) => options.pageIds === 'all' || options.pageIds.includes(page)
  // Rebuilds the selection from the current pages, so it keeps their order and drops ids of pages
  // that no longer exist. With pages A, B and C and 'all', clearing B gives [A, C]; checking B
  // again gives three of three, which is stored as 'all'. If only A is chosen, clearing it gives
  // an empty list, the change is ignored, and the checkbox stays checked.
  const choose = (page: string, on: boolean) => {
    const chosen = pages.map(({ guid }) => guid).filter((id) => (id === page ? on : isChosen(id)))
    // at least one page must stay selected
    if (chosen.length > 0) change({ pageIds: chosen.length === pages.length ? 'all' : chosen })
  }

  // Errors from each action end up in the catch block below, so the busy state is also reset after
  // a failure.
  async function run(kind: PreviewAction) {
    setBusy(kind)
    try {
      if (kind === 'publish') {
        const published = await access.publish(options)
        // Stored before the copying starts, so the address is on screen even if the clipboard
        // refuses it.
        setRecord(published)
        // copying fails if the window has lost the focus, because browsers then don't allow access to the clipboard
        const isCopied = await navigator.clipboard.writeText(published.url).then(
          () => true,
          () => false,
        )
        const done = isCopied ? t('Preview published. Its address is copied') : t('Preview published')
        showExportResult(done, published.lacking)
      } else if (kind === 'stop' && record) {
        await access.stop(record.previewId)
        // Reached only if unpublishing succeeded. After an error the record stays, and with it the
        // row for trying again.
        setRecord(null)
        showToast({ message: t('Preview unpublished') })
      } else if (kind === 'export') {
        const saved = await access.exportHtml?.run(options)
        // The result is falsy if the permission check stopped the export, and an object without a
        // size isn't reported either. The size counts a megabyte as 1,000,000 bytes, so 2,340,000
        // bytes are shown as 2.3 MB.
        if (saved && 'bytes' in saved)
          showExportResult(
            t('Preview exported ({size} MB)', { size: (saved.bytes / 1e6).toFixed(1) }),
            saved.lacking,
          )
      }
    } catch (error) {
      showToast({ message: t(ERROR_MESSAGES[kind], { error: (error as Error).message }) })
    }
    setBusy(null)
  }

  return (
    <Dialog
      open
      size="medium"
      className="sharing"
      title={t('Preview')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onBack}>{t('Back')}</Button>
          <span className="sharing-gap" />
          {access.exportHtml && (
            <Button loading={busy === 'export'} disabled={busy !== null} onClick={() => void run('export')}>
              {t('Export as HTML…')}
            </Button>
          )}
          <Button
            variant="primary"
            loading={busy === 'publish'}
            disabled={busy !== null || !status?.publish}
            onClick={() => void run('publish')}
          >
            {record ? t('Publish again') : t('Publish')}
          </Button>
        </>
      }
    >
      <p className="sharing-note">
        {t('A copy to look at: whoever has its address opens it in a browser, without an account.')}
      </p>
      {status?.reason && <Banner>{status.reason}</Banner>}
      {record && (
        <div className="sharing-row">
          <a href={record.url} target="_blank" rel="noreferrer">
            {record.url}
          </a>
          <span className="sharing-gap" />
          <Button loading={busy === 'stop'} disabled={busy !== null} onClick={() => void run('stop')}>
            {t('Unpublish')}
          </Button>
        </div>
      )}
      {pages.length > 1 && (
        <>
          <h3>{t('Pages')}</h3>
          <ul className="sharing-choices">
            {pages.map(({ guid, name }) => (
              <li key={guid}>
                <Checkbox
                  label={name}
                  checked={isChosen(guid)}
                  onChange={(on) => choose(guid, on === true)}
                />
              </li>
            ))}
          </ul>
        </>
      )}
      <h3>{t('People can')}</h3>
      <div className="sharing-choices">
        <Switch
          showLabel
          label={t('Inspect layers')}
          checked={options.inspect}
          onChange={(inspect) => change({ inspect })}
        />
        <Switch
          showLabel
          label={t('Export layers')}
          checked={options.export}
          onChange={(on) => change({ export: on })}
        />
      </div>
      <h3>{t('Address works')}</h3>
      <Select
        label={t('Address works')}
        value={String(options.expiresInDays ?? 'always')}
        options={[
          { value: 'always', label: t('Until you unpublish it') },
          ...([7, 30] as const).map((n) => ({ value: String(n), label: t('{n} days', { n }) })),
        ]}
        onChange={(to) => change({ expiresInDays: to === '7' ? 7 : to === '30' ? 30 : null })}
      />
    </Dialog>
  )
}
