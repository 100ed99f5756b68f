import { formatShortNumber } from '../../../../../shared/dev/numbers.ts'
import { Popover, TextInput, useT } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import './annotations.css'

/** Field in which the user can replace the number of a measurement with a text. */
export function MeasurementTextEditor() {
  const t = useT()
  const ed = useEditor()
  const asked = useUi((ui) => ui.measurementEditor)
  if (!asked) return null
  const { id, text, x, y, width, height } = asked
  const close = () => {
    if (ed.ui.get().measurementEditor === asked) ed.ui.set({ measurementEditor: null })
    ed.focusCanvas()
  }
  return (
    <Popover
      label={t('Measurement')}
      placement="bottom"
      width={220}
      anchor={new DOMRect(x, y, width, height)}
      onClose={close}
    >
      <div className="dev-measurement">
        <TextInput
          key={id}
          autoFocus
          label={t('Measurement text')}
          value={text}
          onCommit={(typed) => {
            const plain = typed.trim()
            const freeText = plain && plain !== formatMeasuredValue(ed, id) ? typed : ''
            ed.engine.command('MEASUREMENT_UPDATE', { id, freeText })
          }}
          onExit={close}
        />
      </div>
    </Popover>
  )
}

/** Returns the number that a measurement shows if it has no text, or null if the measurement doesn't exist. */
function formatMeasuredValue({ engine }: EditorController, measurementId: string): string | null {
  const all = engine.devInfo().measurements as { id: string; value: number }[]
  const value = all.find((one) => one.id === measurementId)?.value
  return value === undefined ? null : formatShortNumber(Math.round(value * 100) / 100)
}
