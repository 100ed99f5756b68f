/*
 * Shows the settings of a vectorize session, with buttons to apply or cancel it. Until the tool
 * state has a session, a spinner takes their place. The session itself holds the settings and
 * results: each change goes to `updateSettingsAndRetrace`, and the bar renders again when the
 * session reports a new version. Each mode has one setting, which the slider edits.
 */
import { type KeyboardEvent, useSyncExternalStore } from 'react'
import {
  IconButton,
  SegmentedControl,
  Slider,
  Spinner,
  Toolbar,
  ToolbarDivider,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import { useStoreSlice } from '../../controller/hooks.ts'
import type { ImageTools } from '../../image-tools/tools.ts'
import { VECTORIZE_MODES, type VectorizeSession } from '../../image-tools/vectorize.ts'
import { useApplyAndCancelKeys } from './ImageBar.tsx'

/** Bar with the settings for converting an image to vector shapes. */
export function VectorizeControls({ tools }: { tools: ImageTools }) {
  const t = useT()
  const session = useStoreSlice(tools.state, (state) => state.vectorize)
  // Escape must cancel the session here, so this replaces the default action, which only closes
  // the tool.
  useApplyAndCancelKeys(
    tools,
    () => void tools.applyVectorize(),
    () => tools.cancelVectorize(),
  )
  return (
    <Toolbar secondary label={t('Vectorize')} className="image-bar">
      {session ? (
        <VectorizeSettings session={session} />
      ) : (
        <div className="image-bar-status" role="status">
          <Spinner />
          {t('Vectorizing…')}
        </div>
      )}
      {session && (
        <IconButton icon="24.check" label={t('Apply')} onClick={() => void tools.applyVectorize()} />
      )}
      <IconButton icon="24.close.small" label={t('Cancel')} onClick={() => tools.cancelVectorize()} />
    </Toolbar>
  )
}

/**
 * Directions for the arrow keys. Other keys yield undefined, so `onKeyDown` leaves them alone.
 */
const STEP_KEYS: Readonly<Record<string, number>> = {
  ArrowLeft: -1,
  ArrowDown: -1,
  ArrowRight: 1,
  ArrowUp: 1,
}

function VectorizeSettings({ session }: { session: VectorizeSession }) {
  const t = useT()
  // The returned version isn't used. Subscribing makes this component render again, and the lines
  // below then read the current values from the session.
  useSyncExternalStore(session.subscribe, session.version)
  const { settings, stats } = session
  // `settings.mode` must be one of the listed modes, because the lines below use the result
  // without a check.
  const mode = VECTORIZE_MODES.find(({ id }) => id === settings.mode)!
  const { min, max, step, bigStep } = session.settingRange(mode.id)
  const value = settings[mode.setting]
  const label = t(mode.settingLabel)
  const onKeyDown = (event: KeyboardEvent) => {
    // Only Shift with an arrow key takes a big step. Without Shift, the event goes on to the
    // slider.
    const way = event.shiftKey ? STEP_KEYS[event.key] : undefined
    if (!way) return
    event.preventDefault()
    event.stopPropagation()
    // Rounding to two decimals removes floating-point noise, so 0.1 + 0.2 gives 0.3 and not
    // 0.30000000000000004. The result is then limited to the range: with a maximum of 1, a step
    // from 0.95 to 1.05 ends at 1.
    const next = Math.round((value + way * bigStep) * 100) / 100
    session.updateSettingsAndRetrace({ [mode.setting]: Math.min(max, Math.max(min, next)) })
  }
  return (
    <>
      <SegmentedControl
        label={t('Mode')}
        tone="toolbar"
        value={settings.mode}
        options={VECTORIZE_MODES.map(({ id, label }) => ({ value: id, label: t(label) }))}
        onChange={(id) => session.updateSettingsAndRetrace({ mode: id })}
      />
      <ToolbarDivider />
      <div className="image-bar-status" onKeyDownCapture={onKeyDown}>
        <span>{label}</span>
        <Slider
          label={label}
          className="image-bar-slider"
          min={min}
          max={max}
          step={step}
          value={value}
          onChange={(next) => session.updateSettingsAndRetrace({ [mode.setting]: next })}
        />
        <span className="image-bar-value">{mode.setting === 'threshold' ? value.toFixed(2) : value}</span>
        {stats?.exceeded && (
          <span
            className="image-bar-note"
            {...tooltipProps(
              t('The shapes are coarser than the image. Fewer colors can make them finer.'),
              undefined,
              'top',
            )}
          >
            {t('Too detailed to preview')}
          </span>
        )}
      </div>
      <ToolbarDivider />
    </>
  )
}
