/*
 * Edits the options for pathfinder operations. The values shown come from the UI state or, until
 * it has any, from the options loaded when the window opened. Each change writes a complete set of
 * options to the UI state's setter, and the Defaults button does the same with a copy of the
 * defaults.
 */
import { useState } from 'react'
import {
  DEFAULT_PATHFINDER_OPTIONS,
  PATHFINDER_PRECISION_RANGE,
  type PathfinderOptions,
} from '../../../../shared/look/option-ranges.ts'
import { Button, Checkbox, NumericInput, size, useT } from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { clampPrecision, loadPathfinderOptions, setPathfinderOptions } from '../../controller/pathfinder.ts'
import { SettingsWindow } from './SettingsWindow.tsx'

export function PathfinderOptionsWindow() {
  const t = useT()
  const ed = useEditor()
  // The function itself is passed, not its result, so the options are loaded once when the window
  // mounts and not on each render.
  const [stored] = useState(loadPathfinderOptions)
  // Options in the UI state take precedence, so `stored` no longer matters once they are set.
  const options = useUi((ui) => ui.pathfinder) ?? stored
  // Merges one changed field into the options on display. Without the spread, a new precision
  // would drop both checkbox values.
  const change = (patch: Partial<PathfinderOptions>) => setPathfinderOptions(ed, { ...options, ...patch })
  const close = () => {
    ed.ui.set({ pathfinderDialog: false })
    ed.focusCanvas()
  }
  return (
    <SettingsWindow title={t('Pathfinder options')} width={size.popover} onClose={close}>
      <div className="small-window-row">
        <span>{t('Precision')}</span>
        <NumericInput
          label={t('Precision')}
          value={options.precision}
          {...PATHFINDER_PRECISION_RANGE}
          precision={3}
          step={0.01}
          bigStep={0.1}
          unit="px"
          scrub={false}
          onChange={(precision) => change({ precision: clampPrecision(precision) })}
          onExit={(exit) => exit === 'enter' && close()}
        />
      </div>
      <Checkbox
        label={t('Remove redundant points')}
        checked={options.removeRedundantPoints}
        onChange={(removeRedundantPoints) => change({ removeRedundantPoints })}
      />
      <Checkbox
        label={t('Divide and Outline will remove unpainted artwork')}
        checked={options.removeUnpainted}
        onChange={(removeUnpainted) => change({ removeUnpainted })}
      />
      <footer>
        <Button onClick={() => setPathfinderOptions(ed, { ...DEFAULT_PATHFINDER_OPTIONS })}>
          {t('Defaults')}
        </Button>
      </footer>
    </SettingsWindow>
  )
}
