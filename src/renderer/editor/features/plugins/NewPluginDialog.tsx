/*
 * Asks for an editor type, a name and a template, and has the service create a plugin from them.
 * The chosen editor only decides which templates are offered; just the name and the template reach
 * the service. The dialog closes itself only after the service reports success.
 */
import { useState } from 'react'
import type { TemplateId } from '../../../../shared/plugins/plugin-calls.ts'
import { Button, Dialog, SegmentedControl, Select, TextInput, useT } from '../../../design/index.ts'
import type { Plugins } from './plugins.ts'

/**
 * The first template of each list is the one selected when the user switches to that editor, so
 * the order matters and no list may be empty.
 */
const TEMPLATES = {
  vuzir: [
    { value: 'default', label: 'Default' },
    { value: 'run-once', label: 'Run once' },
    { value: 'custom-ui', label: 'Custom UI' },
  ],
  dev: [
    { value: 'inspect', label: 'Inspect panel' },
    { value: 'codegen', label: 'Code generation' },
  ],
} as const satisfies Record<string, readonly { value: TemplateId; label: string }[]>
type Editor = keyof typeof TEMPLATES

export function NewPluginDialog({ service, onClose }: { service: Plugins; onClose: () => void }) {
  const t = useT()
  const [editor, setEditor] = useState<Editor>('vuzir')
  // Must be one of the templates of `editor`. The two initial values therefore belong together.
  const [template, setTemplate] = useState<TemplateId>('default')
  const [name, setName] = useState('')
  const [busy, setBusy] = useState(false)
  // A name of only spaces doesn't count, because it is trimmed before it is passed on.
  const ready = name.trim() !== '' && !busy
  const save = async () => {
    if (!ready) return
    setBusy(true)
    const made = await service.createPlugin(name.trim(), template)
    setBusy(false)
    // With a falsy result the dialog stays open and keeps the input, so the user can try again.
    if (made) onClose()
  }
  return (
    <Dialog
      open
      title={t('Create a plugin')}
      onClose={onClose}
      footer={
        <Button variant="primary" disabled={!ready} onClick={() => void save()}>
          {t('Save as')}
        </Button>
      }
    >
      <div className="new-plugin">
        <SegmentedControl<Editor>
          label={t('Editor')}
          value={editor}
          fullWidth
          options={[
            { value: 'vuzir', label: t('Vuzir design') },
            { value: 'dev', label: t('Dev Mode') },
          ]}
          onChange={(next) => {
            setEditor(next)
            // The old template isn't in the new editor's list. Switching from "vuzir" to "dev",
            // for example, changes "default" to "inspect".
            setTemplate(TEMPLATES[next][0].value)
          }}
        />
        <TextInput
          label={t('Name your plugin')}
          placeholder={t('Name your plugin')}
          value={name}
          onChange={setName}
        />
        <Select<TemplateId>
          label={t('Template')}
          value={template}
          options={TEMPLATES[editor].map(({ value, label }) => ({ value, label: t(label) }))}
          onChange={setTemplate}
        />
      </div>
    </Dialog>
  )
}
