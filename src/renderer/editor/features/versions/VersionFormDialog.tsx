/*
 * Keeps a title and description as a draft and writes them through `source`, with `updateVersion`
 * for an existing version and `saveVersion` for a new one. `close` clears `ui.savepoint`, the
 * field that the history panel sets to ask for this dialog. The ways out treat the draft
 * differently: a successful save and Cancel delete it, while closing the dialog or going to the
 * full history leaves it.
 */
import { useState } from 'react'
import { findChangedFields } from '../../../../shared/form-changes.ts'
import { t as say } from '../../../../shared/i18n/index.ts'
import { Button, Dialog, showToast, TextArea, TextInput, useT } from '../../../design/index.ts'
import { useFormDraft } from '../../../form-drafts.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import type { VersionInfo } from '../../source/document-source.ts'
import { reloadVersions, useVersions } from './history.ts'

/**
 * A dialog that saves the current state as a named version. If `version` is given, it edits that version's title and
 * description instead.
 */
export function VersionFormDialog({ version }: { version: VersionInfo | null }) {
  const t = useT()
  const ed = useEditor()
  const { source } = ed
  const inHistory = useUi((ui) => ui.versionDialog === 'history')
  // `version` may be outdated. Use the current title and description if the list of versions has loaded.
  const stored = useVersions(ed)?.find(({ id }) => id === version?.id) ?? version
  const now = { title: stored?.title ?? '', description: stored?.description ?? '' }
  // The key contains the file and the version, so each version has its own draft. A new version
  // has no id: its key ends in `undefined`, and all new versions of one file share that draft.
  const { fields, edit, deleteDraft } = useFormDraft(`version:${source.fileKey}:${version?.id}`, now)
  const { title, description } = fields
  const [busy, setBusy] = useState(false)
  const close = () => {
    ed.ui.set({ savepoint: null })
    // The canvas gets the focus only if the dialog wasn't opened over the version history, which
    // handles keys itself.
    if (!inHistory) ed.focusCanvas()
  }
  const cancel = () => {
    deleteDraft()
    close()
  }
  const save = async () => {
    const input = { title: title.trim(), description: description.trim() }
    // Spaces alone are no title: they trim to an empty string and nothing is sent. `busy` stops a
    // second save while the first one runs.
    if (!input.title || busy) return
    setBusy(true)
    try {
      // `now` comes from the loaded list where possible, so the input isn't compared with an
      // outdated `version`.
      if (version) await source.updateVersion?.(version.id, findChangedFields(now, input))
      else {
        if (!source.saveVersion) return
        // Has to finish before `saveVersion` starts. If it rejects, no version is saved, and the
        // dialog stays open with its draft.
        await ed.flush()
        await source.saveVersion(input.description ? input : { title: input.title })
        showToast({ message: say('Version saved') })
      }
      deleteDraft()
      reloadVersions()
      close()
    } catch {
      showToast({ kind: 'error', message: say("The version couldn't be saved") })
    } finally {
      setBusy(false)
    }
  }
  return (
    <Dialog
      open
      title={version ? t('Edit version information') : t('Add to version history')}
      onClose={close}
      footer={
        <>
          {!version && !inHistory && source.listVersions && (
            <Button
              variant="link"
              className="savepoint-history"
              onClick={() => ed.ui.set({ savepoint: null, versionDialog: 'history', historyVersion: null })}
            >
              {t('Show full version history')}
            </Button>
          )}
          <Button onClick={cancel}>{t('Cancel')}</Button>
          <Button variant="primary" disabled={!title.trim()} loading={busy} onClick={() => void save()}>
            {t('Save')}
          </Button>
        </>
      }
    >
      <div className="savepoint">
        <TextInput
          autoFocus
          variant="outlined"
          label={t('Title')}
          placeholder={t('Title')}
          value={title}
          onChange={(next) => edit({ title: next })}
        />
        <TextArea
          label={t('Describe what changed')}
          placeholder={t('Describe what changed')}
          value={description}
          onChange={(next) => edit({ description: next })}
        />
      </div>
    </Dialog>
  )
}
