import { useState } from 'react'
import { t } from '../../../../shared/i18n/index.ts'
import { errorMessageForUsers } from '../../../../shared/store/index.ts'
import { detectStoreMode } from '../../../../store/page/index.ts'
import { Button, Dialog, showToast, TextInput, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { openFile } from '../../links/open-file.ts'
import type { Branching } from './state.ts'

export function CreateBranchDialog({ branching }: { branching: Branching }) {
  useT()
  const ed = useEditor()
  const [name, setName] = useState('')
  const [busy, setBusy] = useState(false)
  const close = () => {
    branching.open(null)
    ed.focusCanvas()
  }
  const create = async () => {
    const given = name.trim()
    if (!given || busy) return
    setBusy(true)
    try {
      await ed.flush()
      const fileKey = await made(given)
      close()
      await openFile(fileKey, { title: given })
    } catch (error) {
      setBusy(false)
      const message = t('Couldn’t create the branch: {error}', { error: errorMessageForUsers(error) ?? '' })
      showToast({ kind: 'error', message })
    }
  }
  const made = async (given: string): Promise<string> => {
    const { fileOps } = ed.source
    try {
      return (await branching.branches.create(branching.fileKey, given)).branchFileKey
    } catch (error) {
      // In a plain browser, the store doesn't support branches. Create an ordinary copy instead.
      if ((error as { code?: string }).code !== 'unavailable' || !fileOps) throw error
      return (await fileOps.branch(given)).fileKey
    }
  }
  return (
    <Dialog
      open
      title={t('Create branch')}
      onClose={close}
      footer={
        <>
          <Button onClick={close}>{t('Cancel')}</Button>
          <Button variant="primary" disabled={!name.trim()} loading={busy} onClick={() => void create()}>
            {t('Create')}
          </Button>
        </>
      }
    >
      <div className="branch-form">
        <TextInput
          autoFocus
          variant="outlined"
          label={t('Branch name')}
          placeholder={t('Branch name')}
          value={name}
          onChange={setName}
        />
        {detectStoreMode() === 'dev' && (
          <p>{t('In a browser, this creates a separate copy. It can’t be merged into this file.')}</p>
        )}
      </div>
    </Dialog>
  )
}
