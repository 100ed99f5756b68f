/*
 * Lets the user edit the small and big nudge amounts, which live in the editor's UI state. Each
 * change is written at once, so closing the window, also with Enter, has nothing left to save.
 */
import { NumericInput, size, useT } from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { DEFAULT_NUDGE, setNudge } from '../../controller/nudge.ts'
import { SettingsWindow } from './SettingsWindow.tsx'

/**
 * `key` selects the amount in the nudge object. `min` is also enforced on change: an entered 0 is
 * stored as 0.01.
 */
const NUDGE_FIELDS = [
  { key: 'small', label: 'Small nudge', min: 0.01 },
  { key: 'big', label: 'Big nudge', min: 0.01 },
] as const

export function NudgeSettingsWindow() {
  const t = useT()
  const ed = useEditor()
  // The defaults apply as long as no amounts are set.
  const nudge = useUi((ui) => ui.nudge ?? DEFAULT_NUDGE)
  const close = () => {
    ed.ui.set({ nudgeDialog: false })
    ed.focusCanvas()
  }
  return (
    <SettingsWindow title={t('Nudge amount')} width={size['nudge-window']} onClose={close}>
      {NUDGE_FIELDS.map(({ key, label, min }) => (
        <div key={key} className="small-window-row">
          <span>{t(label)}</span>
          <NumericInput
            label={t(label)}
            value={nudge[key]}
            min={min}
            scrub={false}
            onChange={(value) => setNudge(ed, { ...nudge, [key]: Math.max(min, value) })}
            onExit={(exit) => exit === 'enter' && close()}
          />
        </div>
      ))}
    </SettingsWindow>
  )
}
