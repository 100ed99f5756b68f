import { useEffect, useState } from 'react'
import { t } from '../../../../shared/i18n/index.ts'
import { failureText } from '../../../../shared/store/index.ts'
import { Button, Dialog, RadioGroup, Spinner, showToast, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { FileOps } from '../../source/contract.ts'
import './file-dialogs.css'

type Place = Awaited<ReturnType<FileOps['folders']>>[number]

/** Drafts has no id. */
const valueOf = ({ id }: Place) => id ?? 'drafts'
const nameOf = ({ id, name }: Place) => (id === null ? t(name) : name)

export function MoveFileDialog() {
  useT()
  const ed = useEditor()
  const { fileOps } = ed.source
  const [places, setPlaces] = useState<readonly Place[] | null>(null)
  const [chosen, setChosen] = useState<string | null>(null)
  const failed = (error: unknown) =>
    showToast({
      kind: 'error',
      message: t('Couldn’t move the file: {error}', { error: failureText(error) ?? '' }),
    })
  const close = () => {
    ed.ui.set({ moveFileDialog: false })
    ed.focusCanvas()
  }
  useEffect(() => {
    let open = true
    fileOps?.folders().then(
      (found) => open && setPlaces(found),
      (error) => {
        if (!open) return
        failed(error)
        close()
      },
    )
    return () => {
      open = false
    }
  }, [fileOps])
  const place = places?.find((each) => valueOf(each) === chosen)
  const move = () => {
    if (!place || !fileOps) return
    const name = nameOf(place)
    fileOps.moveTo(place.id).then(() => showToast({ message: t('Moved to {name}', { name }) }), failed)
    close()
  }
  return (
    <Dialog
      open
      title={t('Move to folder')}
      onClose={close}
      footer={
        <>
          <Button variant="secondary" onClick={close}>
            {t('Cancel')}
          </Button>
          <Button variant="primary" disabled={!place} onClick={move}>
            {t('Move')}
          </Button>
        </>
      }
    >
      {places ? (
        <div className="file-dialog-places">
          <RadioGroup
            label={t('Folders')}
            value={chosen}
            options={places.map((each) => ({ value: valueOf(each), label: nameOf(each) }))}
            onChange={setChosen}
          />
        </div>
      ) : (
        <Spinner />
      )}
    </Dialog>
  )
}
