/*
 * Renders dialogs, a popover and a floating panel, first as static samples and then as live ones
 * that buttons open. One state value names the live surface that is open, and a shared close
 * function resets it. The live dialog stays in the tree and is switched by its open prop, while
 * the popover and the panel are mounted only while they are chosen.
 */
import { useRef, useState } from 'react'
import { Button, Checkbox, Dialog, FloatingPanel, Popover, TextInput, useT } from '../../design/index.ts'
import { SampleRow } from '../SampleRow.tsx'

export function PanelSamples() {
  const t = useT()
  // A single value rather than three flags, so opening one surface closes the one before it.
  const [open, setOpen] = useState<'dialog' | 'popover' | 'panel' | null>(null)
  const [name, setName] = useState('Frame 12')
  // Anchors the popover to the button that toggles it.
  const button = useRef<HTMLButtonElement>(null)
  const close = () => setOpen(null)
  // The same name field appears in both rename dialogs, the popover and the panel, so a name
  // committed in one shows in the others.
  const body = <TextInput label={t('Name')} value={name} onCommit={setName} />
  // Both buttons only close. The name is written by the field's onCommit, not by the primary
  // button.
  const footer = (
    <>
      <Button onClick={close}>{t('Cancel')}</Button>
      <Button variant="primary" onClick={close}>
        {t('Save changes')}
      </Button>
    </>
  )
  // Spread into the static and the draggable dialog, which therefore differ only in the props
  // given beside it.
  const dialog = { title: t('Rename layer'), onClose: close, footer, children: body }
  return (
    <>
      <SampleRow title="dialog">
        <Dialog {...dialog} static open />
        <Dialog
          static
          open
          header="small"
          title={t('Delete this file?')}
          onClose={close}
          footer={<Button variant="destructive">{t('Delete')}</Button>}
        >
          {t('This can’t be undone.')}
        </Dialog>
      </SampleRow>
      <SampleRow title="popover">
        <Popover static title={t('Stroke settings')} onClose={close}>
          <div style={{ padding: 16 }}>
            <Checkbox label={t('Clip content')} checked onChange={() => {}} />
          </div>
        </Popover>
      </SampleRow>
      <SampleRow title="open">
        <Button onClick={() => setOpen('dialog')}>{t('Dialog')}</Button>
        <Button ref={button} onClick={() => setOpen(open === 'popover' ? null : 'popover')}>
          {t('Popover')}
        </Button>
        <Button onClick={() => setOpen('panel')}>{t('Panel')}</Button>
      </SampleRow>
      <Dialog {...dialog} draggable open={open === 'dialog'} />
      {open === 'popover' && (
        <Popover anchor={button} title={t('Popover')} onClose={close}>
          <div style={{ padding: 16 }}>{body}</div>
        </Popover>
      )}
      {open === 'panel' && (
        <FloatingPanel
          anchor={{ left: 400, right: 400, top: 200, bottom: 200 }}
          title={t('Panel')}
          onClose={close}
        >
          <div style={{ padding: 16 }}>{body}</div>
        </FloatingPanel>
      )}
    </>
  )
}
