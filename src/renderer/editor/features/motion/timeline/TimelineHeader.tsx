/*
 * Draws the toolbar above the names column, and the popover with the timeline's settings. Values
 * come from the `view` in the shared `TimelineContext`, and changes go back through `act`, so the
 * local state is little more than whether the popover is open. The playhead's time is a separate
 * component with its own subscription, which keeps the rest of the toolbar from being redrawn
 * during playback. The popover works with a single number, the snapping rate in frames per second,
 * and presents it as a frame rate or as a grid in milliseconds, depending on the unit.
 */
import { useRef, useState, useSyncExternalStore } from 'react'
import { tx } from '../../../../../shared/i18n/index.ts'
import {
  PLAYBACK_LABELS,
  PLAYBACK_MODES,
  type Playback,
} from '../../../../../shared/motion/keyframe-fields.ts'
import {
  IconButton,
  Popover,
  SegmentedControl,
  Select,
  TextInput,
  ToggleIconButton,
  tooltipProps,
  useT,
} from '../../../../design/index.ts'
import {
  formatTime,
  GRID_OFF_FPS,
  gridRateFromMs,
  gridRateOptions,
  parseTimeUs,
  type TimeUnit,
  validGridRate,
} from '../../../timeline/timeline-times.ts'
import type { TimelineContext, TimelineView } from './types.ts'

/**
 * The record's type requires an icon for each playback mode, so a new mode can't be added without
 * one.
 */
const PLAYBACK_ICONS: Readonly<Record<Playback, '24.repeat' | '24.arrow.right' | '24.swap'>> = {
  LOOP: '24.repeat',
  ONCE: '24.arrow.right',
  PING_PONG: '24.swap',
}

/** The timeline's toolbar with buttons for playback, the current time, and the settings. */
export function TimelineHeader({ at }: { at: TimelineContext }) {
  const t = useT()
  const { view, act } = at
  const { model, playing, autoKeyframe, readOnly, limits } = view
  const { playback } = model
  // Without limits the range is 0 to infinity, so no duration counts as outside.
  const { minUs = 0, maxUs = Number.POSITIVE_INFINITY } = limits ?? {}
  // Uses the duration from the context, which follows a drag of the end handle, so the mark
  // appears while dragging. The limits themselves are still inside.
  const isOutside = at.durationUs < minUs || at.durationUs > maxUs
  const [settings, setSettings] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  const selectNextPlayback = () => {
    // Ping-pong is skipped while the timeline has audio, as it is in the settings. If it's the
    // current mode nevertheless, `indexOf` gives -1 and the next mode is the first in the list.
    const modes = PLAYBACK_MODES.filter((mode) => mode !== 'PING_PONG' || !model.audio.length)
    act.setTimeline({ playback: modes[(modes.indexOf(playback) + 1) % modes.length] }, true)
  }
  return (
    <div className="timeline-header">
      <IconButton
        icon={playing ? '24.pause' : '24.play'}
        label={playing ? t('Pause') : t('Play')}
        shortcut="Space"
        onClick={act.togglePlay}
      />
      <PlayheadTimeField view={view} onSeek={act.seek} />
      <span
        className="timeline-length"
        data-outside={isOutside ? '' : undefined}
        {...tooltipProps(limits?.text)}
      >
        / {formatTime(at.durationUs, view.unit, model.snappingFps)}
      </span>
      <span className="timeline-gap" />
      {!readOnly && (
        <button
          type="button"
          className="timeline-auto"
          aria-pressed={autoKeyframe}
          aria-label={t('Auto-keyframe')}
          title={t('Auto-keyframe: changes make keyframes at the playhead')}
          onClick={act.toggleAutoKeyframe}
        />
      )}
      <IconButton
        icon={PLAYBACK_ICONS[playback]}
        label={t(PLAYBACK_LABELS[playback])}
        disabled={readOnly}
        onClick={selectNextPlayback}
      />
      <ToggleIconButton
        ref={button}
        icon="24.settings"
        label={t('Timeline settings')}
        pressed={settings}
        onClick={() => setSettings(!settings)}
      />
      <IconButton icon="24.chevron.down" label={t('Collapse timeline')} onClick={act.close} />
      {settings && (
        <TimelineSettingsPopover at={at} anchor={button.current} onClose={() => setSettings(false)} />
      )}
    </div>
  )
}

/**
 * Shows the time as it changes and seeks when a typed time is committed.
 */
function PlayheadTimeField({ view, onSeek }: { view: TimelineView; onSeek: (timeUs: number) => void }) {
  const t = useT()
  const { timeUs } = useSyncExternalStore(view.playhead.subscribe, view.playhead.get)
  const rate = view.model.snappingFps
  return (
    <TextInput
      className="timeline-time"
      label={t('Playhead')}
      value={formatTime(timeUs, view.unit, rate)}
      onCommit={(text) => {
        // Text that can't be read as a time gives null and leaves the playhead where it is.
        const time = parseTimeUs(text, view.unit, rate)
        if (time !== null) onSeek(time)
      }}
    />
  )
}

interface SettingsProps {
  at: TimelineContext
  anchor: Element | null
  onClose: () => void
}

/**
 * The select needs strings as values. The current rate, the options and the lookup after a choice
 * must all use this same form, or the chosen option wouldn't be found: 30 becomes `30.000`.
 */
const frameRateKey = (rate: number) => rate.toFixed(3)
/**
 * Rounds without trailing zeros, unlike `toFixed`: with two digits, 16.6667 becomes `16.67` and 60
 * stays `60`.
 */
const formatRounded = (value: number, digits: number) =>
  String(Math.round(value * 10 ** digits) / 10 ** digits)

/**
 * A popover with the timeline's settings: the unit of time, the grid that keyframes snap to, and what happens at the
 * end.
 */
function TimelineSettingsPopover({ at, anchor, onClose }: SettingsProps) {
  const t = useT()
  const { view, act } = at
  const { unit, model, readOnly } = view
  const rate = model.snappingFps
  const isMs = unit === 'ms'
  // In milliseconds, a rate of `GRID_OFF_FPS` or more stands for no grid. The text field is then
  // empty and shows its placeholder. With frames as the unit, the same rate is shown as a number.
  const isOff = isMs && rate >= GRID_OFF_FPS
  // The name of a rate in the current unit: 60 is shown as 60 fps or as 1000 / 60 = 16.67 ms.
  const label = (each: number) => {
    if (!isMs) return t('{n} fps', { n: formatRounded(each, 2) })
    return each >= GRID_OFF_FPS ? t('Off') : `${formatRounded(1000 / each, 2)} ms`
  }
  // Null stands for a rate that wasn't found or accepted, and leaves the timeline unchanged.
  const setRate = (next: number | null) => next !== null && act.setTimeline({ snappingFps: next }, true)
  return (
    <Popover
      anchor={anchor}
      placement="top"
      width={240}
      title={t('Timeline settings')}
      onClose={onClose}
      className="timeline-settings"
    >
      <div>
        <label>{t('Units')}</label>
        <SegmentedControl<TimeUnit>
          label={t('Units')}
          fullWidth
          value={unit}
          options={[
            { value: 'ms', label: t('Milliseconds') },
            { value: 'frames', label: tx('time', 'Frames') },
          ]}
          onChange={act.setUnit}
        />
        <label>{t('Snapping')}</label>
        <div className="timeline-settings-pair">
          <Select
            label={t('Snapping')}
            value={frameRateKey(rate)}
            disabled={readOnly}
            options={gridRateOptions(unit, rate).map((each) => ({
              value: frameRateKey(each),
              label: label(each),
            }))}
            onChange={(key) =>
              setRate(gridRateOptions(unit, rate).find((each) => frameRateKey(each) === key) ?? null)
            }
          />
          <TextInput
            label={isMs ? t('Grid (ms)') : t('Frame rate')}
            value={isOff ? '' : isMs ? formatRounded(1000 / rate, 2) : formatRounded(rate, 3)}
            placeholder={isMs ? t('Off') : '60'}
            disabled={readOnly}
            onCommit={(text) => {
              // Accepts a decimal comma, so `29,97` is read as 29.97. Empty text has to be checked
              // separately, because `Number` turns it into 0 instead of failing.
              const typed = Number(text.replace(',', '.'))
              if (text.trim()) setRate(isMs ? gridRateFromMs(typed) : validGridRate(typed))
            }}
          />
        </div>
        <label>{t('Loop')}</label>
        <SegmentedControl<Playback>
          label={t('Loop')}
          fullWidth
          disabled={readOnly}
          value={model.playback}
          options={PLAYBACK_MODES.map((value) => ({
            value,
            label: t(PLAYBACK_LABELS[value]),
            disabled: value === 'PING_PONG' && model.audio.length > 0,
          }))}
          onChange={(playback) => act.setTimeline({ playback }, true)}
        />
      </div>
    </Popover>
  )
}
