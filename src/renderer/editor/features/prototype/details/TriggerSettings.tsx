/*
 * Shows an interaction's trigger and the extra field that its type may need: a time, a delay or a
 * key. Changing the type replaces the interaction with the result of `changeTriggerType`, while
 * the other fields write a copy of the event with one part changed. Delays are stored in seconds
 * and shown in milliseconds. The codes of a recorded key are written as soon as it is pressed.
 */
import type { KeyboardEvent } from 'react'
import { keyCodesOfPress, keyTriggerLabel } from '../../../../../shared/prototype/key-triggers.ts'
import {
  changeTriggerType,
  delaySeconds,
  isMouseTrigger,
  mouseDelayOf,
  normalizeTriggerType,
  setMouseDelay,
  triggerMenuEntries,
  unavailableTriggers,
} from '../../../../../shared/prototype/triggers.ts'
import { formatMediaTime, parseMediaTime } from '../../../../../shared/prototype/video-time.ts'
import type {
  EnginePrototypeEvent,
  EnginePrototypeInteraction,
  InteractionType,
} from '../../../../../shared/schema/index.ts'
import { type ChangeInfo, NumericInput, Select, TextInput, useT } from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { Row } from '../PanelRows.tsx'
import { toSelectOptions } from './choices.ts'

/**
 * Receives the whole new value, not just the changed part, so callers copy what they want to keep.
 * `info` is passed on from number inputs; other controls leave it out.
 */
export type WriteValue<Value> = (next: Value, label?: string, info?: ChangeInfo) => void

interface Props {
  interaction: EnginePrototypeInteraction
  /**
   * The layer's interactions, needed to find out which triggers are unavailable for this one.
   */
  live: readonly EnginePrototypeInteraction[]
  /** Whether the layer has a video, which adds triggers such as the video's end. */
  video: boolean
  onChange: WriteValue<EnginePrototypeInteraction>
}

const MODIFIERS: ReadonlySet<string> = new Set(['Shift', 'Control', 'Alt', 'Meta'])

/** Settings for what triggers an interaction, such as a click, a key or a delay. */
export function TriggerSettings({ interaction, live, video, onChange }: Props) {
  const t = useT()
  const ed = useEditor()
  const event = interaction.event ?? {}
  const type = normalizeTriggerType(event)
  // Keeps the video triggers in the menu if the interaction already has one, even if the layer has
  // no video. Otherwise the current value would be missing from the options.
  const ofVideo = type === 'ON_MEDIA_HIT' || type === 'ON_MEDIA_END'
  const write = (next: EnginePrototypeEvent, label: string, info?: ChangeInfo) =>
    onChange({ ...interaction, event: next }, label, info)
  // Number inputs call this when the user cancels, to end the edit that their changes belong to.
  const cancel = () => ed.cancelEdit()
  // Both delay fields convert in two directions: a stored 0.8 is shown as 800, and entering 1500
  // stores 1.5. Rounding removes the small errors of multiplying fractions.
  return (
    <>
      <Row label={t('Trigger')}>
        <Select<InteractionType>
          label={t('Trigger')}
          value={type}
          options={toSelectOptions(
            triggerMenuEntries(video || ofVideo, unavailableTriggers(interaction, live)),
          )}
          onChange={(next) => onChange(changeTriggerType(interaction, next), 'Edit trigger')}
        />
      </Row>
      {type === 'ON_MEDIA_HIT' && (
        <Row label={t('Time')}>
          <TextInput
            label={t('Time')}
            value={formatMediaTime(event.mediaHitTime ?? 0)}
            onCommit={(text) => {
              const time = parseMediaTime(text)
              // Null means that the text gave no time, so the stored one stays. An equal time
              // isn't written either, which avoids an edit without effect.
              if (time !== null && time !== event.mediaHitTime)
                write({ ...event, mediaHitTime: time }, 'Edit trigger')
            }}
          />
        </Row>
      )}
      {type === 'AFTER_TIMEOUT' && (
        <Row label={t('Delay')}>
          <NumericInput
            label={t('Delay')}
            unit="ms"
            prefix="24.timer"
            min={1}
            max={20_000}
            precision={0}
            value={Math.round(delaySeconds(event) * 1000)}
            onChange={(value, info) =>
              write({ ...event, transitionTimeout: value / 1000 }, 'Edit delay', info)
            }
            onCancel={cancel}
          />
        </Row>
      )}
      {isMouseTrigger(type) && (
        <Row label={t('Delay')}>
          <NumericInput
            label={t('Delay')}
            unit="ms"
            prefix="24.timer"
            min={0}
            max={10_000}
            precision={0}
            value={Math.round(mouseDelayOf(event) * 1000)}
            onChange={(value, info) => write(setMouseDelay(event, value / 1000), 'Edit delay', info)}
            onCancel={cancel}
          />
        </Row>
      )}
      {type === 'ON_KEY_DOWN' && (
        <Row label={t('Key')}>
          <KeyRecorder
            codes={event.keyTrigger?.keyCodes}
            onRecord={(keyCodes) =>
              write({ ...event, keyTrigger: { keyCodes, triggerDevice: 'KEYBOARD' } }, 'Edit key')
            }
          />
        </Row>
      )}
    </>
  )
}

/**
 * A button that records a key: while it has the focus, it stores the next key that the user presses. Tab isn't
 * recorded, because it moves the focus.
 */
function KeyRecorder({ codes, onRecord }: { codes?: number[]; onRecord: (codes: number[]) => void }) {
  const t = useT()
  const onKeyDown = (event: KeyboardEvent) => {
    // Returns before the default is prevented, so that keyboard users can leave the button.
    if (event.key === 'Tab') return
    // Other keys must neither trigger the browser's own action, such as scrolling with the space
    // bar, nor reach later listeners, since here they are input.
    event.preventDefault()
    event.stopPropagation()
    event.nativeEvent.stopImmediatePropagation()
    // A modifier alone isn't recorded, because it usually starts a combination. For Shift+A, the
    // press of Shift is ignored, and the codes are then taken from the event for A.
    if (!MODIFIERS.has(event.key)) onRecord(keyCodesOfPress(event.nativeEvent))
  }
  return (
    // because of `data-typed`, Escape is recorded too instead of closing the popover
    <button type="button" className="prototype-key" data-typed="" aria-label={t('Key')} onKeyDown={onKeyDown}>
      {keyTriggerLabel(codes) || t('Type a key')}
    </button>
  )
}
